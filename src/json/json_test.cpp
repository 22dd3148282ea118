#include "json/json.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/enumerations.h"
#include "json/record.h"
#include "json/record_cases.h"

namespace torvane::json {
namespace {

struct Inner {
  uint8_t small = 7;
  std::optional<float> share;
  static const Type& json();
};
JSON_RECORD(Inner, defaulted("small", &Inner::small), nullable("share", &Inner::share));

struct Everything {
  Quality quality = Quality::kFast;
  uint32_t count = 0;
  std::optional<std::string> note;
  std::optional<Path> path;
  Inner inner;
  std::vector<std::string> pending;
  std::optional<int64_t> last;
  static const Type& json();
};
JSON_RECORD(Everything, required("quality", &Everything::quality),
            required("count", &Everything::count), optional("note", &Everything::note),
            nullable("path", &Everything::path).by_position(),
            defaulted("inner", &Everything::inner), sparse("pending", &Everything::pending),
            optional("last", &Everything::last));

struct Strict {
  double rate = 0;
  int hidden = 0;
  static const Type& json();
};
JSON_RECORD(Strict, kRefuseUnknown, kObjectOnly, required("rate", &Strict::rate).also("fps"),
            defaulted("hidden", &Strict::hidden).never_written());

struct Video {
  Path path;
  static const Type& json();
};
JSON_RECORD(Video, required("path", &Video::path));
struct Images {
  std::vector<Path> paths;
  static const Type& json();
};
JSON_RECORD(Images, kRefuseUnknown, required("paths", &Images::paths));
struct Source {
  std::variant<Video, Images> value;
  static const Type& json();
};
JSON_TAGGED(Source, "kind", "video", "images");

struct Free {
  Value any;
  Value nothing;
  static const Type& json();
};
JSON_RECORD(Free, required("any", &Free::any), defaulted("nothing", &Free::nothing).or_null());

TEST(Json, MembersFollowTheirTable) {
  check_record<Everything>({
      {R"({"count":1,"quality":"high"})",
       R"({"quality":"high","count":1,"path":null,"inner":{"small":7,"share":null}})"},
      {R"({"quality":{"fast":null},"count":4294967295,"note":null,"path":"/a","x":[{"y":1}],
          "inner":{"small":255,"share":0.1},"pending":["p"],"last":-9223372036854775808} )",
       R"({"quality":"fast","count":4294967295,"path":"/a","inner":{"small":255,"share":0.1},)"
       R"("pending":["p"],"last":-9223372036854775808})"},
      {R"(["fast",1,null,null])",
       R"({"quality":"fast","count":1,"path":null,"inner":{"small":7,"share":null}})"},
      {R"(["fast",1,null])", "invalid length 3, expected 7"},
      {R"(["fast",1,null,null,{},[],1,2])", "invalid length"},
      {"{}", "missing field `quality`"},
      {R"({"quality":"fast"})", "missing field `count`"},
      {R"({"Quality":"fast","count":1})", "missing field `quality`"},
      {R"({"quality":"fast","quality":"fast","count":1})", "duplicate field `quality`"},
      {R"({"quality":"Fast","count":1})", "unknown variant `Fast`, expected one of `fast`, `bal"},
      {R"({"quality":{"fast":1},"count":1})", "invalid type"},
      {R"({"quality":{"fast":null,"high":null},"count":1})", "invalid value"},
      {R"({"quality":{},"count":1})", "invalid value"},
      {R"({"quality":null,"count":1})", "invalid type"},
      {R"({"quality":"fast","count":4294967296})", "integer out of range"},
      {R"({"quality":"fast","count":1.0})", "invalid type"},
      {R"({"quality":"fast","count":-1})", "invalid type"},
      {R"({"quality":"fast","count":1,"inner":null})", "invalid type"},
      {"", "EOF"},
  });
  check_record<Strict>(
      {{R"({"rate":1,"hidden":2})", R"({"rate":1.0})"},
       {R"({"fps":2.5})", R"({"rate":2.5})"},
       {R"({"fps":2.5,"rate":1})", "duplicate field `rate`"},
       {R"({"rate":1,"rates":1})", "unknown field `rates`, expected one of `rate`, `hidden`"},
       {R"({"rate":1,"":1})", "unknown field ``"},
       {"[1]", "invalid type"}});
  EXPECT_TRUE(read<Strict>(R"({"rate":1,"rates":1})", Unknown::kSkip));
  // What is passed over is looked at, too.
  EXPECT_TRUE(read<Strict>(R"({"rates":[{"a":[1,"b"]},null],"rate":1})", Unknown::kSkip));
  for (const char* unsound : {"[{\"a\":tru}]", "[1 2]", "{\"a\":01}", "[\"\\x\"]"})
    EXPECT_FALSE(read<Strict>(fmt::format(R"({{"rates":{},"rate":1}})", unsound), Unknown::kSkip))
        << unsound;
  check_record<Free>(
      {{R"({"any":{"b":1,"a":[null]}})", R"({"any":{"b":1,"a":[null]},"nothing":null})"},
       {R"({"any":null})", "invalid type, expected any value but null"}});

  const auto strictly = [](std::string_view inner) {
    const auto text = fmt::format(R"({{"quality":"fast","count":1,"inner":{}}})", inner);
    return read<Everything>(text, Unknown::kRefuse);
  };
  EXPECT_TRUE(strictly(R"({"small":1})"));
  EXPECT_THAT(strictly(R"({"smal":1})").error().detail(),
              testing::StartsWith("unknown field `smal`"));
  EXPECT_FALSE(strictly("[1]"));
  EXPECT_THAT(read<Strict>("[1]", Unknown::kRefuse).error().detail(),
              testing::StartsWith("invalid type, expected an object with `rate`, `hidden`"));
  // Which fault is told first differs between versions of simdjson.
  for (const char* text : {R"({"quality":"fast","count":1,"x":[tru]})",
                           R"({"quality":"fast","count":1} x)", R"({"quality":"fast","count":1)"})
    EXPECT_FALSE(read<Everything>(text)) << text;
}

TEST(Json, BadDocumentsAreErrorsWithTheirPlace) {
  for (const char* text :
       {"{", "[", R"({"a":1,})", R"({"a" 1})", "[1 2]", "[01]", "[1.]", "[\"\x01\"]", "[\"\xff\"]",
        "[tru]", "nul", "[\"a]", "[\"\\ud800\"]", "{\"a\":1}}", "1 2", "1],[2", "]"})
    EXPECT_FALSE(read<Value>(text)) << text;
  const auto error = read<Everything>("{\n  \"quality\": 5}").error();
  EXPECT_EQ(error.kind(), Error::Kind::kUnparsableOutput);
  EXPECT_EQ(error.line(), 2u);

  const auto nested = [](size_t depth) {
    return std::string(depth, '[') + std::string(depth, ']');
  };
  EXPECT_TRUE(read<Value>(nested(128)));
  EXPECT_FALSE(read<Value>(nested(129)));
  EXPECT_FALSE(read<Value>(nested(100000)));
  Value deep;
  for (int i = 0; i < 129; ++i) deep = Array{std::move(deep)};
  EXPECT_FALSE(compact_text(deep)) << "could not be read back";
}

TEST(Json, Scalars) {
  check_record<double>({{"60", "60.0"},
                        {"100000", "100000.0"},
                        {"1e15", "1000000000000000.0"},
                        {"1e16", "1e16"},
                        {"1.5e-7", "1.5e-7"},
                        {"0.00001", "0.00001"},
                        {"0.1", "0.1"},
                        {"-0.0", "-0.0"},
                        {"123456.789", "123456.789"},
                        {"1.7976931348623157e308", "1.7976931348623157e308"},
                        {"5e-324", "5e-324"}});
  check_record<float>({{"3.4028235e38", "3.4028235e38"}, {"1e39", "number out of range"}});
  check_record<uint64_t>(
      {{"18446744073709551615", "18446744073709551615"}, {"18446744073709551616", "invalid type"}});
  check_record<__int128>(
      {{"170141183460469231731687303715884105727", "170141183460469231731687303715884105727"},
       {"-170141183460469231731687303715884105728", "-170141183460469231731687303715884105728"},
       {"170141183460469231731687303715884105728", "invalid type"},
       {"1.5", "invalid type"}});
  check_record<int8_t>(
      {{"-128", "-128"}, {"-129", "integer out of range"}, {"128", "integer out of"}});
  check_record<Time>(
      {{R"("2024-05-01T10:00:00+02:00")", R"("2024-05-01T08:00:00Z")"},
       {R"("2024-05-01T10:00:00.5Z")", R"("2024-05-01T10:00:00.500Z")"},
       {R"("2024-05-01T10:00:00.2501Z")", R"("2024-05-01T10:00:00.250100Z")"},
       {R"("1969-12-31T23:59:59.000000001Z")", R"("1969-12-31T23:59:59.000000001Z")"},
       {R"("2261-12-31T23:59:59-01:00")", R"("2262-01-01T00:59:59Z")"},
       {R"("2262-01-01T00:59:59Z")", R"("2262-01-01T00:59:59Z")"},
       {R"("1677-09-21T00:12:43Z")", "invalid RFC 3339"},
       {R"("9999-01-01T00:00:00Z")", "invalid RFC 3339"},
       {R"("2024-02-30T10:00:00Z")", "invalid RFC 3339"},
       {R"("2024-05-01T10:00:00")", "invalid RFC 3339"}});
  const std::string uuid = R"("5f0c2a9e-6f0b-4f0e-9d8a-3b1a7c1d2e3f")";
  check_record<Uuid>({{uuid, uuid},
                      {R"("5F0C2A9E6F0B4F0E9D8A3B1A7C1D2E3F")", uuid},
                      {R"("{5f0c2a9e-6f0b-4f0e-9d8a-3b1a7c1d2e3f}")", uuid},
                      {R"("urn:uuid:5f0c2a9e-6f0b-4f0e-9d8a-3b1a7c1d2e3f")", uuid},
                      {R"("5f0c2a9e-6f0b-4f0e-9d8a-3b1a7c1d2e3")", "UUID parsing failed: "},
                      {R"("5f0c2a9e06f0b-4f0e-9d8a-3b1a7c1d2e3f")", "UUID parsing failed: "}});
  check_record<std::string>({{R"("\u0007\u00e9\/\"\\\n中")", R"("\u0007é/\"\\\n中")"}});
  check_record<Path>(
      {{R"("/家/a b")", R"("/家/a b")"}, {R"("/a.txt\u0000.mp4")", "path contains"}});
  check_record<Quality>({{R"("high")", R"("high")"}});
  check_record<std::array<double, 2>>(
      {{"[1,2]", "[1.0,2.0]"}, {"[1]", "invalid length 1"}, {"[1,2,3]", "inv"}});
}

TEST(Json, TaggedRecords) {
  const std::string folder = R"({"kind":"images","paths":["/a"]})";
  check_record<Source>({{R"({"paths":["/a"],"kind":"images"})", folder},
                        {R"({"kind":1,"paths":["/a"]})", folder},
                        {R"(["images",["/a"]])", folder},
                        {R"(["images",["/a"],1])", "invalid length"},
                        {R"([])", "invalid length"},
                        {R"({"kind":2,"paths":[]})", "invalid value"},
                        {R"({"kind":"image","paths":[]})", "unknown variant `image`"},
                        {R"({"kind":"images","paths":[],"path":""})", "unknown field `path`"},
                        {R"({"kind":"video","path":"/a","kind":"images"})", "duplicate field `k"},
                        {R"({"path":"/a"})", "missing field `kind`"}});
}

TEST(Json, MapsKeepTheirLastValueAndAreOrdered) {
  const std::string a = "0d9b1f5c-1c53-4a43-8f0a-6a2f0a1b9c77";
  const std::string b = "5f0c2a9e-6f0b-4f0e-9d8a-3b1a7c1d2e3f";
  check_record<std::map<Uuid, int>>(
      {{"{\"" + b + "\":1,\"" + a + "\":2,\"5F0C2A9E6F0B4F0E9D8A3B1A7C1D2E3F\":3}",
        "{\"" + a + "\":2,\"" + b + "\":3}"},
       {R"({"x":1})", "UUID parsing failed: "}});
}

TEST(Json, ValuesComeOutAsTheyWentIn) {
  const std::string text =
      R"({"z":[1,-2,18446744073709551615,1.0,1e300,true,null,"x"],"a":{"b":{}},"c":[]})";
  check_record<Value>({{text, text}, {R"({"a":1,"b":2,"a":3})", R"({"b":2,"a":3})"}});
  const Value value = *read<Value>(text);
  EXPECT_EQ(*sorted_text(*value.find("a")), "{\n  \"b\": {}\n}");
  EXPECT_EQ(value.at("/z/7")->string()->front(), 'x');
  EXPECT_EQ(value.at("/a/x"), nullptr);
  EXPECT_TRUE(equivalent(*read<Value>(R"({"a":2,"b":[1]})"), *read<Value>(R"({"b":[1.0],"a":2})")));
  EXPECT_FALSE(equivalent(*read<Value>(R"({"a":2})"), *read<Value>(R"({"a":2,"b":null})")));
}

TEST(Json, Forms) {
  Everything record{.count = 1, .pending = {"b"}};
  record.inner.share = 0.1f;
  EXPECT_EQ(*pretty_text(record), R"({
  "quality": "fast",
  "count": 1,
  "path": null,
  "inner": {
    "small": 7,
    "share": 0.1
  },
  "pending": [
    "b"
  ]
})");
  EXPECT_EQ(*sorted_text(record), R"({
  "count": 1,
  "inner": {
    "share": 0.10000000149011612,
    "small": 7
  },
  "path": null,
  "pending": [
    "b"
  ],
  "quality": "fast"
})");
  EXPECT_EQ(from_value<Everything>(*to_value(record))->inner.share, 0.1f);
}

TEST(Json, WhatCouldNotBeReadBackIsNotWritten) {
  EXPECT_EQ(compact_text(Strict{NAN}).error().text(), "外部进程执行失败：number is not finite");
  EXPECT_EQ(*compact_text(Inner{.share = INFINITY}), R"({"small":7,"share":null})");
  EXPECT_EQ(compact_text(Video{"/a\xff"}).error().detail(),
            "path contains invalid UTF-8 characters");
  EXPECT_EQ(compact_text(Free{}).error().detail(), "`any` has no value");
  EXPECT_EQ(*compact_text(std::string("a\xff")), "\"a\uFFFD\"");
}

}  // namespace
}  // namespace torvane::json
