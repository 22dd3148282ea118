#include "mcp/creation.h"

#include "mcp/test_agent.h"
#include "media/pictures/picture_fixtures.h"
#include "pipeline/publication/test_source.h"

namespace torvane::mcp {
namespace {

class Creation : public Agent {
 protected:
  Path add_photos(int count) const {
    const Path photos = inputs / fmt::format("{} photos", count);
    EXPECT_TRUE(platform::create_folders(photos));
    for (int i = 0; i < count; ++i)
      EXPECT_TRUE(platform::write_new_file(photos / fmt::format("{}.jpg", i), photo));
    return photos;
  }
  static Value question_about(const Path& path) {
    return Object{{"input_path", path.native()}, {"quality", "fast"}};
  }
  static Value question_about_several(const Path& path) {
    Object source{{"kind", "imageFolder"}, {"path", path.native()}};
    Object item{{"id", "a"}, {"source", std::move(source)}};
    return Object{{"inputs", Object{{"mode", "materials"}, {"items", Array{std::move(item)}}}},
                  {"quality", "fast"}};
  }
  static std::string keys(const Value& questions) {
    std::vector<std::string> found;
    for (const Value& question : *questions.array())
      found.push_back(*question.find("key")->string());
    return join(found, " ");
  }
  std::string code(const Value& request) {
    return refusal("create_generation_task", *json::compact_text(request));
  }

  const std::string photo = media::fixtures::jpeg({40, 30});
};

TEST_F(Creation, AsksWhatOnlyTheUserKnows) {
  const std::pair<int, const char*> cases[] = {
      {29, "small_images"}, {30, ""}, {100, ""}, {101, "image_order"}};
  for (const auto& [count, asked] : cases) {
    const Path photos = add_photos(count);
    for (const Value& question : {question_about(photos), question_about_several(photos)}) {
      const Value answer = use("inspect_generation_input", question);
      ASSERT_TRUE(answer.find("questions")) << *json::compact_text(answer);
      EXPECT_EQ(keys(*answer.find("questions")), asked) << count;
      EXPECT_FALSE(json::compact_text(answer)->contains("previewJpeg"));
      EXPECT_EQ(*use("inspect_generation_input", question).find("preflight_id"),
                *answer.find("preflight_id"));
    }
  }
  const Value answer = use("inspect_generation_input", question_about(inputs / "29 photos"));
  const Value& question = answer.find("questions")->array()->at(0);
  EXPECT_FALSE(question.find("source_id"));
  EXPECT_THAT(*question.at("/description/en")->string(),
              testing::StartsWith("This folder contains only 29 images."));
  EXPECT_THAT(*question.at("/description/zh-CN")->string(), testing::HasSubstr("29"));
  EXPECT_EQ(answer.at("/plan/plan/estimatedFrames")->number(), 29);
  EXPECT_EQ(*answer.at("/plan/imageSequence"), *answer.at("/input/imageSequence"));
}

TEST_F(Creation, LooksAtWhatJoinsAProject) {
  const pipeline::TestSource source(folder / "source");
  const Value found =
      use("inspect_reshoot_input", Object{{"source_project_id", source.paths.id.text()},
                                          {"input_path", add_photos(2).native()},
                                          {"quality", "fast"}});
  ASSERT_TRUE(found.find("input")) << *json::compact_text(found);
  EXPECT_EQ(*found.at("/input/sourceIdentity"),
            *found.at("/input/projectionDetection/sourceIdentity"));
}

TEST_F(Creation, ReadsOnlyWhatTheUserHasOpened) {
  const Path photos = add_photos(3), elsewhere = folder / "private.jpg";
  EXPECT_TRUE(platform::write_new_file(elsewhere, photo));
  EXPECT_EQ(*use("inspect_generation_input", question_about(folder / "brush")).at("/error/code"),
            Value("PATH_NOT_AUTHORIZED"));
  for (const Path& missing : {inputs / "missing", Path("~/photos"), Path("photos"), folder / "x"})
    for (const Value& question : {question_about(missing), question_about_several(missing)}) {
      const Value nowhere = use("inspect_generation_input", question);
      EXPECT_EQ(*nowhere.at("/error/code"), Value("INVALID_PATH"));
      EXPECT_THAT(*nowhere.at("/error/message")->string(), testing::HasSubstr(missing.native()));
    }
  std::filesystem::create_symlink(elsewhere, photos / "9.jpg");
  EXPECT_EQ(
      *use("inspect_generation_input", question_about(photos)).at("/error/message")->string(),
      "Redirected image escapes the selected input directory: " + (photos / "9.jpg").native());
  EXPECT_EQ(*use("inspect_generation_input", question_about_several(photos)).at("/error/code"),
            Value("PATH_NOT_AUTHORIZED"));
  EXPECT_TRUE(platform::remove_file(elsewhere));
  EXPECT_EQ(*use("inspect_generation_input", question_about(photos)).at("/error/code"),
            Value("IO_ERROR"))
      << "the folder itself is there";
}

TEST_F(Creation, TakesCapturesInOneOfTwoForms) {
  const Path photos = add_photos(30);
  Value both = question_about(photos), twice = question_about_several(photos);
  both.set("inputs", *twice.find("inputs"));
  Array& items = *twice.find("inputs")->find("items")->array();
  items.push_back(items[0]);
  const std::pair<Value, const char*> cases[] = {
      {Object{{"quality", "fast"}}, "INVALID_ARGUMENT"},
      {both, "INVALID_ARGUMENT"},
      {value(R"({"quality":"fast","inputs":null})"), "INVALID_ARGUMENT"},
      {value(
           R"({"quality":"fast","inputs":{"mode":"colmap","input":{"model":"/a","images":"/a"}}})"),
       "UNSUPPORTED_INPUT"},
      {twice, "TASK_ERROR"}};
  for (const auto& [question, expected] : cases)
    EXPECT_EQ(refusal("inspect_generation_input", *json::compact_text(question)), expected)
        << *json::compact_text(question);
}

TEST_F(Creation, SaysWhatIsWrongWithACapture) {
  const auto add = [&](const char* name, std::string_view content) {
    const Path file = inputs / name;
    EXPECT_TRUE(platform::create_folders(file.parent_path()));
    EXPECT_TRUE(platform::write_new_file(file, content));
  };
  const std::string heic("\0\0\0\030ftypheic\0\0\0\0", 16);
  for (const char* name : {"phone/1.heic", "phone/2.heic"}) add(name, heic);
  for (const char* name : {"trip/day one/1.jpg", "trip/day one/2.jpg"}) add(name, photo);
  for (const char* name : {"card/1.jpg", "card/2.jpg"}) add(name, photo);
  add("card/broken one.jpg", photo.substr(0, 20));
  add("notes.txt", "x");
  const std::pair<const char*, std::string> cases[] = {
      {"phone", "HEIC"},
      {"trip", (inputs / "trip/day one").native()},
      {"card", (inputs / "card/broken one.jpg").native()},
      {"notes.txt", "MP4"}};
  for (const auto& [name, expected] : cases)
    for (const Value& question :
         {question_about(inputs / name), question_about_several(inputs / name)}) {
      const Value answer = use("inspect_generation_input", question);
      const Value* message = answer.at("/error/message");
      ASSERT_TRUE(message) << name << *json::compact_text(answer);
      EXPECT_THAT(*message->string(), testing::HasSubstr(expected));
      EXPECT_THAT(*message->string(), testing::Not(testing::HasSubstr("REDACTED")));
    }
}

TEST_F(Creation, NoticesFilesThatAreStillBeingCopied) {
  const Path video = add_video();
  script(engines.ffprobe, "echo more >> " + video.native() + R"(
echo '{"streams":[{"width":128,"height":72,"avg_frame_rate":"25/1"}],"format":{"duration":"4"}}')");
  const Value answer = use("inspect_generation_input", question_about(video));
  EXPECT_EQ(*answer.at("/error/code"), Value("INPUT_CHANGED")) << *json::compact_text(answer);
}

TEST_F(Creation, MakesOneTaskForOneRequest) {
  const Path photos = add_photos(12);
  for (const bool single : {true, false}) {
    Value request = single ? question_about(photos) : question_about_several(photos);
    request.set("client_request_id", single ? "one" : "several");
    const auto answer = [&](bool enough) {
      const Object given{{"small_images", enough}};
      request.set("answers", single ? given : Object{{"inputs", Object{{"a", given}}}});
    };
    const Value asked = use("create_generation_task", request);
    EXPECT_EQ(*asked.at("/error/code"), Value("CONFIRMATION_REQUIRED"));
    EXPECT_EQ(keys(*asked.at("/error/details/questions")), "small_images");
    const Value question = single ? question_about(photos) : question_about_several(photos);
    EXPECT_EQ(*asked.at("/error/details/questions"),
              *use("inspect_generation_input", question).find("questions"));
    answer(false);
    EXPECT_EQ(code(request), "CONFIRMATION_REQUIRED");

    answer(true);
    request.set("preflight_id", "6a9a3e1c-0000-4000-8000-000000000000");
    EXPECT_EQ(code(request), "INPUT_CHANGED");
    request.set("preflight_id", *asked.at("/error/details/preflight_id"));
    const Value task = use("create_generation_task", request);
    ASSERT_TRUE(task.find("task_id")) << *json::compact_text(task);
    EXPECT_EQ(*task.find("status"), Value("created"));

    // With the default policy written out, and without what only an inspection says.
    request.erase("preflight_id");
    request.set("generation_policy", value(R"({"version":7,"autoRetryEnabled":true})"));
    EXPECT_EQ(*use("create_generation_task", request).find("task_id"), *task.find("task_id"));
    request.set("quality", "high");
    EXPECT_EQ(code(request), "IDEMPOTENCY_CONFLICT");
  }
  EXPECT_EQ(tasks.list()->size(), 2u);
}

TEST_F(Creation, KeepsWhatTheUserHasAnswered) {
  Value request = question_about(add_photos(101));
  request.set("client_request_id", "x");
  request.set("answers", value(R"({"image_order":"sequential"})"));
  const Value task = use("create_generation_task", request);
  ASSERT_TRUE(task.find("task_id")) << *json::compact_text(task);
  const auto saved = tasks.find(*Uuid::parse(*task.find("task_id")->string()));
  const Value kept = saved->request_parameters->at("/inputs/items")->array()->at(0);
  EXPECT_EQ(*kept.find("imageMatchingStrategy"), Value("sequential"));
  EXPECT_EQ(*kept.find("confirmedImageOrder"), Value(true));
  EXPECT_EQ(kept.find("identity")->string()->size(), 64u);
  EXPECT_EQ(*use("start_task", Object{{"task_id", *task.find("task_id")}}).find("accepted"),
            Value(true));
  tasks.wait_until_idle();
}

TEST_F(Creation, RefusesWhatCannotBe) {
  const Path photos = add_photos(30);
  const auto with = [&](const char* member, Value content) {
    Value request = question_about(photos);
    request.set("client_request_id", "x");
    request.set(member, std::move(content));
    return request;
  };
  const std::pair<Value, const char*> cases[] = {
      {with("client_request_id", ""), "INVALID_ARGUMENT"},
      {with("client_request_id", std::string(257, 'x')), "INVALID_ARGUMENT"},
      {with("note", 1), "INVALID_ARGUMENT"},
      {with("answers", 1), "INVALID_ARGUMENT"},
      {with("answers", nullptr), "INVALID_ARGUMENT"},
      {with("answers", value(R"({"input_projection":"auto"})")), "INVALID_ARGUMENT"},
      {with("answers", value(R"({"input_projection":"equirectangular"})")), "INVALID_PROJECTION"},
      {with("generation_policy", value(R"({"version":3,"autoRetryEnabled":true,
           "frameSamplingFps":2})")),
       "TASK_ERROR"},
      {with("input_source_identity", "x"), "INPUT_CHANGED"}};
  for (const auto& [request, expected] : cases)
    EXPECT_EQ(code(request), expected) << *json::compact_text(request);
  Value several = question_about_several(photos);
  several.set("client_request_id", "x");
  several.set("answers", value(R"({"inputs":{"b":{}}})"));
  EXPECT_EQ(code(several), "INPUT_CHANGED");
  EXPECT_TRUE(tasks.list()->empty());
}

}  // namespace
}  // namespace torvane::mcp
