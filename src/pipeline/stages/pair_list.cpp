#include "pipeline/stages/pair_list.h"

#include <utility>

namespace torvane::pipeline {

Result<PairList> PairList::create(const Path& file) {
  TRY(platform::remove_file(file));
  return PairList(TRY(platform::File::create_new(file)));
}

Result<> PairList::add(std::string_view first, std::string_view second) {
  for (std::string_view name : {first, second})
    if (name.find_first_of(" \n\r") != std::string_view::npos)
      return fail("图片名称含有空格，无法匹配：" + std::string(name));
  waiting_.append(first).append(" ").append(second).append("\n");
  ++size_;
  constexpr size_t kBuffer = 8192;
  return waiting_.size() < kBuffer ? Result<>() : flush();
}

Result<> PairList::flush() { return file_.write(std::exchange(waiting_, {})); }

Result<> PairList::close() {
  TRY(flush());
  return file_.close();
}

}  // namespace torvane::pipeline
