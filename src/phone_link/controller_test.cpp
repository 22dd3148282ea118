#include "phone_link/controller.h"

#include <gmock/gmock.h>

#include "net/server_threads.h"
#include "phone_link/pairing_qr.h"
#include "platform/temporary_folder.h"

namespace torvane::phone_link {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

struct Controller : testing::Test {
  PhoneLinkSetup setup(std::vector<uint16_t> ports) {
    return {.folders = [this]() -> Result<LinkFolders> {
              return LinkFolders{folder.path() / "link", folder.path() / "captures"};
            },
            .ports = std::move(ports),
            .hosts = [this] { return hosts; }};
  }

  const platform::TemporaryFolder folder;
  std::vector<std::string> hosts = {"192.168.1.3"};
  PhoneLinkController controller{setup({0})};
};

TEST_F(Controller, ShowsACodeWhileItRuns) {
  const PhoneLinkStatus off = controller.status().value();
  EXPECT_FALSE(off.running || off.port || off.qr_svg);
  EXPECT_FALSE(controller.new_code()->qr_svg);

  const PhoneLinkStatus on = controller.start().value();
  EXPECT_TRUE(on.running && on.port && on.qr_svg);
  EXPECT_EQ(on.pc_name, off.pc_name);
  EXPECT_GT(on.code_seconds_left, 200);
  const PhoneLinkStatus again = controller.start().value();
  EXPECT_EQ(again.port, on.port);
  EXPECT_EQ(again.qr_svg, on.qr_svg);
  const PhoneLinkStatus renewed = controller.new_code().value();
  EXPECT_EQ(renewed.port, on.port);
  EXPECT_NE(renewed.qr_svg, on.qr_svg);

  hosts.clear();
  EXPECT_FALSE(controller.status()->qr_svg) << "no phone could come";
  EXPECT_FALSE(controller.stop()->running);
  EXPECT_FALSE(controller.stop()->running);
}

TEST_F(Controller, TakesTheNextPortWhereOneIsTaken) {
  const uint16_t taken = *controller.start()->port;
  PhoneLinkController second(setup({taken, 0}));
  EXPECT_NE(second.start()->port, taken);
  PhoneLinkController third(setup({taken}));
  EXPECT_THAT(third.start().error().text(), HasSubstr("No free network port between"));
  EXPECT_FALSE(third.status()->running);
  EXPECT_FALSE(controller.stop()->running);
  EXPECT_EQ(third.start()->port, taken);
}

TEST(LanHosts, AreThoseOfPrivateNetworks) {
  EXPECT_THAT(list_lan_hosts({{127, 0, 0, 1},
                              {10, 0, 0, 5},
                              {192, 168, 1, 20},
                              {172, 15, 0, 1},
                              {172, 32, 0, 1},
                              {169, 254, 1, 1},
                              {192, 168, 1, 3},
                              {10, 0, 0, 5},
                              {172, 16, 0, 1}}),
              ElementsAre("192.168.1.3", "192.168.1.20", "10.0.0.5", "172.16.0.1"));
}

TEST(PairingQr, IsLargeEnoughForACamera) {
  EXPECT_THAT(render_pairing_qr(std::string(213, 'x')).value(),
              HasSubstr(R"(width="260" height="260")"));
  EXPECT_FALSE(render_pairing_qr(std::string(5000, 'x')));
}

}  // namespace
}  // namespace torvane::phone_link
