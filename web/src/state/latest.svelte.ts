// The answer to the latest of a screen's questions. Until it has come the one before it stays, so that
// nothing jumps. Null while there is no question, no answer yet, or a refusal.
export function latest<Answer>(ask: () => Promise<Answer> | null) {
  let answer = $state.raw<Answer | null>(null);
  $effect(() => {
    let over = false;
    const take = (given: Answer | null) => {
      if (!over) answer = given;
    };
    void (ask() ?? Promise.resolve(null)).then(take, () => take(null));
    return () => {
      over = true;
    };
  });
  return {
    get answer() {
      return answer;
    },
  };
}
