#include "mcp/agent_server.h"

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/write.hpp>

#include "mcp/test_agent.h"
#include "net/server_threads.h"

namespace torvane::mcp {
namespace {

namespace asio = boost::asio;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

constexpr std::string_view kPing = R"({"jsonrpc":"2.0","id":1,"method":"ping"})";

class Server : public Agent {
 protected:
  // All that comes until the server ends the connection.
  std::string say(const std::string& text) const {
    asio::io_context context;
    asio::ip::tcp::socket socket(context);
    boost::system::error_code error;
    socket.connect({asio::ip::address_v4::loopback(), port}, error);
    if (error) return "no connection";
    std::string answer;
    asio::write(socket, asio::buffer(text), error);
    asio::read(socket, asio::dynamic_buffer(answer), error);
    return answer;
  }
  std::string post(const std::string& headers, std::string_view body = kPing,
                   std::string_view path = "/mcp") const {
    return say(
        fmt::format("POST {} HTTP/1.1\r\n{}Connection: close\r\nContent-Length: {}\r\n\r\n{}", path,
                    headers, body.size(), body));
  }
  std::string host() const { return fmt::format("Host: 127.0.0.1:{}\r\n", port); }
  project::McpSettings settings(bool enabled) const { return {.enabled = enabled, .port = port}; }

  // One that nobody has now.
  const uint16_t port =
      net::HttpServer::start({}, [](const auto&) { return net::HttpResponse{}; }).value() -> port();
  AgentServer server{tasks, exports, engines};
};

TEST_F(Server, AdmitsOnlyProgramsOfThisMachine) {
  ASSERT_TRUE(server.change_settings(settings(true))->listening);
  const auto at = [&](const char* text) { return fmt::format(fmt::runtime(text), port); };
  const std::pair<std::string, const char*> cases[] = {
      {host(), "200"},
      {at("Host: localhost:{}\r\n"), "200"},
      {host() + at("Origin: http://localhost:{}\r\n"), "200"},
      {"", "403"},
      {"Host: 127.0.0.1\r\n", "403"},
      {at("Host: LOCALHOST:{}\r\n"), "403"},
      {at("Host: [::1]:{}\r\n"), "403"},
      {at("Host: evil.example:{}\r\n"), "403"},
      {host() + "Origin: null\r\n", "403"},
      {host() + at("Origin: http://127.0.0.1:{}/\r\n"), "403"},
      {host() + at("Origin: https://localhost:{}\r\n"), "403"},
      {host() + "MCP-Protocol-Version: 1999-01-01\r\n", "400"}};
  for (const auto& [headers, status] : cases)
    EXPECT_THAT(post(headers), StartsWith(std::string("HTTP/1.1 ") + status)) << headers;
  EXPECT_THAT(post("", kPing, "/other"), StartsWith("HTTP/1.1 403"));
  EXPECT_THAT(post(host(), kPing, "/other"), StartsWith("HTTP/1.1 404"));
}

TEST_F(Server, AnswersMessages) {
  ASSERT_TRUE(server.change_settings(settings(true))->listening);
  EXPECT_THAT(post(host()), EndsWith(R"({"jsonrpc":"2.0","id":1,"result":{}})"));
  EXPECT_THAT(post(host(), fmt::format("[{0},{0}]", kPing)), HasSubstr("},{"));
  const std::string many = join(std::vector<std::string_view>(101, kPing), ",");
  EXPECT_THAT(post(host(), fmt::format("[{}]", many)), StartsWith("HTTP/1.1 413"));
  EXPECT_THAT(post(host(), R"({"jsonrpc":"2.0","method":"notifications/initialized"})"),
              StartsWith("HTTP/1.1 202"));
  EXPECT_THAT(post(host(), "{"), HasSubstr("-32700"));
  EXPECT_THAT(say("GET /mcp HTTP/1.1\r\n" + host() + "Connection: close\r\n\r\n"),
              StartsWith("HTTP/1.1 405"));
  EXPECT_THAT(say("POST /mcp HTTP/1.1\r\n" + host() + "Content-Length: 1000000000\r\n\r\n"),
              StartsWith("HTTP/1.1 413"));
}

TEST_F(Server, HoldsWhatTheUserHasSettled) {
  for (int i = 0; i < 2; ++i) {
    const auto status = server.change_settings(settings(true));
    ASSERT_TRUE(status) << status.error().text();
    EXPECT_TRUE(status->listening) << "also the second time";
    EXPECT_EQ(status->address, fmt::format("http://127.0.0.1:{}/mcp", port));
    EXPECT_THAT(status->settings.input_roots, testing::ElementsAre(*status->default_input_root));
  }
  const auto before = project::load_app_settings()->mcp.input_roots;

  const std::pair<project::McpSettings, const char*> refused[] = {
      {{.port = 0}, "INVALID_PORT"},
      {{.port = port, .input_roots = {engines.brush}}, "INVALID_PATH"},
      {{.port = port, .input_roots = {folder / "missing"}}, "IO_ERROR"}};
  for (const auto& [wrong, code] : refused)
    EXPECT_EQ(server.change_settings(wrong).error().code, code);
  EXPECT_TRUE(server.status()->listening);
  EXPECT_EQ(project::load_app_settings()->mcp.input_roots, before);

  EXPECT_FALSE(server.change_settings(settings(false))->listening);
  EXPECT_EQ(post(host()), "no connection");

  const auto other =
      net::HttpServer::start({.ports = {port}}, [](const auto&) { return net::HttpResponse{}; });
  const auto taken = server.change_settings(settings(true));
  EXPECT_FALSE(taken->listening);
  EXPECT_EQ(taken->error, fmt::format("无法监听 127.0.0.1:{}，端口可能已被占用", port));
  EXPECT_TRUE(project::load_app_settings()->mcp.enabled) << "for the next start";
}

TEST_F(Server, OpensAFolderOnce) {
  const Path inputs = *platform::real_path(folder) / "photos";
  ASSERT_TRUE(platform::create_folders(inputs));
  std::filesystem::create_directory_symlink(inputs, folder / "link");
  project::McpSettings twice = settings(false);
  twice.input_roots = {inputs, folder / "link"};
  EXPECT_THAT(server.change_settings(twice)->settings.input_roots, testing::ElementsAre(inputs));
}

TEST_F(Server, GoesOnWithoutAFolderThatIsAway) {
  project::McpSettings opened = settings(true);
  opened.input_roots = {*platform::real_path(folder) / "disk"};
  ASSERT_TRUE(platform::create_folders(opened.input_roots[0]));
  ASSERT_TRUE(server.change_settings(opened)->listening);
  ASSERT_TRUE(platform::remove_tree(opened.input_roots[0]));

  server.start();
  EXPECT_TRUE(server.status()->listening);
  opened.enabled = false;
  const auto closed = server.change_settings(opened);
  ASSERT_TRUE(closed) << closed.error().text();
  EXPECT_FALSE(closed->listening);
  EXPECT_EQ(project::load_app_settings()->mcp.input_roots, opened.input_roots);
}

TEST_F(Server, MakesNoFolderInPlaceOfOneThatIsAway) {
  const Path root = project::load_app_settings()->projects_root;
  ASSERT_TRUE(server.change_settings(settings(true))->listening);
  ASSERT_TRUE(platform::remove_tree(root));

  server.start();
  EXPECT_TRUE(server.status()->listening);
  EXPECT_FALSE(platform::path_exists(root));
}

TEST_F(Server, OpensNoFolderByALink) {
  const Path root = project::load_app_settings()->projects_root;
  EXPECT_TRUE(platform::create_folders(root));
  std::filesystem::create_directory_symlink(folder, root / "Inputs");
  EXPECT_EQ(server.change_settings(settings(true)).error().code, "INVALID_INPUT_ROOT");
  EXPECT_FALSE(project::load_app_settings()->mcp.enabled);
}

TEST_F(Server, StartsWithWhatWasSaved) {
  ASSERT_TRUE(server.change_settings(settings(true))->listening);
  ASSERT_FALSE(server.change_settings(settings(false))->listening);
  server.start();
  EXPECT_FALSE(server.status()->listening);
  const auto allow = [](project::AppSettings& saved) {
    saved.mcp.enabled = true;
    return true;
  };
  ASSERT_TRUE(project::update_app_settings(allow));
  server.start();
  EXPECT_TRUE(server.status()->listening);
  server.stop();
  EXPECT_EQ(post(host()), "no connection");
  EXPECT_TRUE(project::load_app_settings()->mcp.enabled) << "for the next start";
}

}  // namespace
}  // namespace torvane::mcp
