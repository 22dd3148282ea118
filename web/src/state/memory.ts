// What the window itself remembers of each model, also after it has closed. Without a database it
// remembers nothing.
export class Memory<Value> {
  private database: Promise<IDBDatabase | null> | undefined;

  constructor(private readonly name: string) {}

  async put(project: string, value: Value) {
    await this.ask('readwrite', (store) => store.put(value, project));
  }
  async forget(project: string) {
    await this.ask('readwrite', (store) => store.delete(project));
  }
  async get(project: string) {
    return (await this.ask('readonly', (store) => store.get(project))) as Value | undefined;
  }
  async all(): Promise<[string, Value][]> {
    const projects = (await this.ask('readonly', (store) => store.getAllKeys())) as string[] | undefined;
    const values = (await this.ask('readonly', (store) => store.getAll())) as Value[] | undefined;
    return (projects ?? []).map((project, i) => [project, values![i]!]);
  }

  private async ask(mode: IDBTransactionMode, question: (store: IDBObjectStore) => IDBRequest) {
    const database = await (this.database ??= this.open());
    if (!database) return undefined;
    return new Promise<unknown>((resolve) => {
      const request = question(database.transaction('of-models', mode).objectStore('of-models'));
      request.onsuccess = () => resolve(request.result);
      request.onerror = () => resolve(undefined);
    }).catch(() => (this.database = undefined));
  }
  private open() {
    return new Promise<IDBDatabase | null>((resolve) => {
      const request = indexedDB.open(this.name, 1);
      request.onupgradeneeded = () => request.result.createObjectStore('of-models');
      request.onsuccess = () => {
        request.result.onclose = () => (this.database = undefined); // by the browser: it is opened again
        resolve(request.result);
      };
      request.onerror = () => resolve(null);
    });
  }
}
