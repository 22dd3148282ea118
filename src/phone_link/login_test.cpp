#include <gmock/gmock.h>

#include "phone_link/names.h"
#include "phone_link/test_phone.h"

namespace torvane::phone_link {
namespace {

using testing::HasSubstr;

TEST(Pairing, EachCodePairsOnePhoneForFiveMinutes) {
  TestMachine machine;
  TestPhone phone(machine.store, "phone-1");
  EXPECT_EQ(phone.pair("").status, 401) << "there is no code yet";
  machine.store->pairing_code.renew();
  const std::string code = machine.store->pairing_code.shown()->value;
  EXPECT_EQ(code.size(), 43);

  machine.now += std::chrono::seconds(300);
  EXPECT_FALSE(machine.store->pairing_code.shown());
  EXPECT_EQ(phone.pair(code).status, 401);
  machine.now -= std::chrono::seconds(1);
  EXPECT_EQ(phone.send("POST", "/v1/pair", {R"({"pair":")" + code + R"("})"}).status, 422);
  const auto answer = phone.pair(code);
  EXPECT_EQ(answer.status, 200);
  EXPECT_EQ(answer.member("deviceKey").string()->size(), 43);
  EXPECT_THAT(phone.pair(code).text,
              HasSubstr("The pairing code is wrong or expired. Show a new code on the PC."));
}

TEST(Pairing, AKeyIsGoodUntilThePhoneIsRemovedOrPairedAgain) {
  TestMachine machine;
  TestPhone phone(machine.store, "phone-1");
  EXPECT_THAT(phone.send("GET", "/v1/hello").text, HasSubstr("Pair this phone first."));
  phone.pair();
  EXPECT_THAT(phone.send("GET", "/v1/hello").text, HasSubstr(R"("v":1})"));
  const std::string stored =
      platform::read_file(machine.store->folders.link / "state.json").value();
  EXPECT_THAT(stored, testing::Not(HasSubstr(phone.authorization.substr(7))));

  const std::string first_key = phone.authorization;
  for (const std::string& wrong : {"bearer " + first_key.substr(7), std::string("Basic x")}) {
    phone.authorization = wrong;
    EXPECT_THAT(phone.send("GET", "/v1/hello").text, HasSubstr("Pair this phone first."));
  }
  phone.authorization = "Bearer";  // the space behind it doesn't arrive
  EXPECT_THAT(phone.send("GET", "/v1/hello").text,
              HasSubstr("This phone is not paired with this PC."));
  phone.pair();
  EXPECT_EQ(machine.store->load_or_create_phone_link_state()->devices.size(), 1);
  EXPECT_EQ(phone.send("GET", "/v1/hello").status, 200);
  phone.authorization = first_key;
  EXPECT_THAT(phone.send("GET", "/v1/hello").text,
              HasSubstr("This phone is not paired with this PC."));
}

TEST(Pairing, NamesAreMadeFit) {
  EXPECT_EQ(clean_device_id("AB:CD_12-x"), "ABCD12-x");
  EXPECT_EQ(clean_device_name("   "), "Phone");
  EXPECT_EQ(clean_device_name(std::string(100, 'x')).size(), 60);
  EXPECT_EQ(clean_capture_title("!!!"), "___");
  EXPECT_EQ(clean_capture_title(" \n "), "Capture");
  const std::pair<std::string_view, std::optional<std::string>> files[] = {
      {"DCIM/100/IMG_0001.HEIC", "IMG_0001.heic"},
      {"my photo (1).JPG", "my photo _1_.jpg"},
      {"..\\../x.jpg", "x.jpg"},
      {"a.b.mp4", "a_b.mp4"},
      {"茶壶.png", "茶壶.png"},
      {".jpg", std::nullopt},
      {"clip.avi", std::nullopt},
      {"README", std::nullopt},
  };
  for (const auto& [name, safe] : files) EXPECT_EQ(safe_capture_file_name(name), safe) << name;
}

TEST(Identity, StaysUntilItIsBroken) {
  TestMachine machine;
  LinkStore& store = *machine.store;
  const std::string digest = store.load_or_create_link_certificate()->digest();
  EXPECT_EQ(store.load_or_create_link_certificate()->digest(), digest);

  const Path key = store.folders.link / "key.der";
  ASSERT_TRUE(platform::rename_replacing(key, store.folders.link / "kept"));
  ASSERT_TRUE(platform::create_folders(key));
  EXPECT_FALSE(store.load_or_create_link_certificate()) << "it may be readable again later";
  ASSERT_TRUE(platform::remove_tree(key));
  ASSERT_TRUE(platform::rename_replacing(store.folders.link / "kept", key));
  EXPECT_EQ(store.load_or_create_link_certificate()->digest(), digest);

  // A crash between the two files leaves a key that isn't the certificate's.
  ASSERT_TRUE(platform::remove_file(key));
  ASSERT_TRUE(platform::write_new_file(key, net::make_tls_identity("x")->private_key));
  const auto made = store.load_or_create_link_certificate();
  EXPECT_TRUE(made->matches());
  EXPECT_EQ(store.load_or_create_link_certificate()->digest(), made->digest());
}

TEST(Routes, RefuseWhatTheyDontKnow) {
  TestMachine machine;
  TestPhone phone(machine.store, "phone-1");
  phone.pair();
  EXPECT_EQ(phone.send("GET", "/v1/pair").status, 405);
  EXPECT_EQ(phone.send("GET", "/v1/other").status, 404);
  EXPECT_EQ(phone.send("GET", "/v1/sessions/a/files/x").status, 400);
  EXPECT_EQ(phone.send("POST", "/v1/sessions", {.body = "{}", .type = "text/plain"}).status, 415);
  EXPECT_EQ(phone.send("POST", "/v1/sessions", {"{"}).status, 400);
  EXPECT_EQ(phone.send("POST", "/v1/sessions", {"{}"}).status, 422);
  EXPECT_EQ(phone.send("PUT", "/v1/sessions/a/files/0", {std::string(16'842'753, 'x')}).status,
            413);
}

}  // namespace
}  // namespace torvane::phone_link
