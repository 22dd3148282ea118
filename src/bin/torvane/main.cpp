// The desktop program.
#include "app/program.h"

int main(int count, char** arguments) {
  return torvane::app::run_desktop_program(count, arguments);
}
