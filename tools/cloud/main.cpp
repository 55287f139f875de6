// rori-cloud: the stand-in cloud as a program.
//
//   rori-cloud [--dir DIRECTORY] COMMAND
//
// `rori-cloud start` is the cloud; every other call is a command line to it.
// The command travels as a JSON array of words to "/admin" of the running
// cloud and comes back as {"code","text"}: exit status and output.
#include <httplib.h>
#include <pthread.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <span>
#include <sstream>
#include <string>
#include <vector>

#include "tools/cloud/cloud_commands.h"

namespace fs = std::filesystem;

namespace {

constexpr uint16_t API_PORT = 8443;
constexpr uint16_t MQTT_PORT = 8883;
constexpr int COMMAND_TIMEOUT_S = 240;

struct OUTCOME_S {
    int code = 0;
    std::string text;
};

void do_start(const WORDS&, std::ostream&) {
    command_fail("the cloud runs already");
}

void tell_added(const std::string& file, const std::function<std::string()>& enrol,
                std::ostream& out) {
    const bool exists = fs::exists(file);
    const std::string uuid = enrol();
    if (uuid.empty()) command_fail(file + " can't be written, or is no gateway's configuration");
    out << uuid << " added, " << file << (exists ? " completed\n" : " made\n");
}

void do_add(StandInCloud& cloud, const WORDS& args, std::ostream& out) {
    const std::string home = args.size() > 1 ? args[1] : "";
    tell_added(
        args[0], [&] { return cloud.enrol(args[0], home); }, out);
}

void do_add_panel(StandInCloud& cloud, const WORDS& args, std::ostream& out) {
    tell_added(
        args[0], [&] { return cloud.enrol_panel(args[0]); }, out);
}

OUTCOME_S run_command(StandInCloud& cloud, const WORDS& words) {
    TOPICS topics = cloud_commands(cloud);
    topics.insert(
        topics.begin(),
        {"rori-cloud [--dir DIRECTORY] COMMAND",
         {{"start", "[--listen ADDRESS]", "run the cloud and its broker here", "start", do_start},
          {"add --panel", "FILE", "prepare a wall panel's configuration file",
           "add --panel config_kembr.json", command_on(cloud, do_add_panel)},
          {"add", "FILE [HOME]", "prepare a gateway's configuration file; HOME: a neighbour's",
           "add config_nbx.json", command_on(cloud, do_add)}}});
    std::ostringstream out;
    const int code = command_run(topics, words, out, out);
    return {code, out.str()};
}

std::string answer_admin(StandInCloud& cloud, const std::string& body) {
    const JSON_PTR json(cJSON_Parse(body.c_str()));
    WORDS words;
    const cJSON* word = nullptr;
    cJSON_ArrayForEach(word, json.get())
        words.emplace_back(cJSON_IsString(word) ? word->valuestring : "");
    const OUTCOME_S out = run_command(cloud, words);
    const JSON_PTR answer(cJSON_CreateObject());
    cJSON_AddNumberToObject(answer.get(), "code", out.code);
    cJSON_AddStringToObject(answer.get(), "text", out.text.c_str());
    return json_text(answer);
}

int start(const std::string& dir, const std::string& listen) {
    // Blocked in every thread, so that they wait here for the orderly end.
    sigset_t ends;
    sigemptyset(&ends);
    for (const int number : {SIGINT, SIGTERM, SIGHUP}) sigaddset(&ends, number);
    pthread_sigmask(SIG_BLOCK, &ends, nullptr);
    setvbuf(stdout, nullptr, _IOLBF, 0);

    StandInCloud cloud;
    CLOUD_OPTIONS_S options;
    options.listen = listen;
    options.api_port = API_PORT;
    options.mqtt_port = MQTT_PORT;
    options.tell = [](std::string_view line) {
        printf("%.*s\n", static_cast<int>(line.size()), line.data());
    };
    options.admin = [&](const std::string& body) { return answer_admin(cloud, body); };
    if (cloud.start(dir, options) != 0) {
        fprintf(stderr, "the cloud does not start\n");
        return 1;
    }
    printf("cloud at %s, broker at %s\n", cloud.url().c_str(), cloud.mqtt_url().c_str());
    int number = 0;
    sigwait(&ends, &number);
    return 0;
}

OUTCOME_S ask_cloud(const std::string& dir, const WORDS& words) {
    CLOUD_HOME_S home;
    const OUTCOME_S silent = {1, "the cloud does not run; start it with: rori-cloud start\n"};
    if (cloud_home_parse(cloud_read_file(dir + "/cloud.json"), home) != 0) return silent;

    const JSON_PTR json(cJSON_CreateArray());
    for (const auto& word : words)
        cJSON_AddItemToArray(json.get(), cJSON_CreateString(word.c_str()));
    httplib::SSLClient client(home.listen, home.api_port);
    client.set_ca_cert_path((dir + "/api-cert.pem").c_str());
    client.set_read_timeout(COMMAND_TIMEOUT_S);
    const auto res = client.Post("/admin", {{"Authorization", cloud_admin_proof(dir)}},
                                 json_text(json), "application/json");
    if (!res || res->status != 200) return silent;

    const JSON_PTR answer(cJSON_Parse(res->body.c_str()));
    return {static_cast<int>(json_number(answer.get(), "code", 1)),
            json_string(answer.get(), "text")};
}

struct ARGUMENTS_S {
    std::string dir;
    std::string listen = "127.0.0.1";
    WORDS words;
};

ARGUMENTS_S read_arguments(std::span<char*> argv) {
    ARGUMENTS_S out;
    const char* home = getenv("HOME");
    out.dir = std::string(home ? home : ".") + "/.rori-cloud";
    for (size_t i = 1; i < argv.size(); i++) {
        const std::string word = argv[i];
        const bool has_value = i + 1 < argv.size();
        if (word == "--dir" && has_value)
            out.dir = argv[++i];
        else if (word == "--listen" && has_value)
            out.listen = argv[++i];
        else
            out.words.push_back(word);
    }
    return out;
}

}  // namespace

int main(int argc, char** argv) {
    ARGUMENTS_S args = read_arguments({argv, static_cast<size_t>(argc)});
    WORDS& words = args.words;
    if (words == WORDS{"start"}) return start(args.dir, args.listen);

    if (words.empty()) words = {"help"};
    // The cloud runs in another directory.
    const bool names_file = words[0] == "add" || words[0] == "upgrade" || words[0] == "trans";
    const size_t file =
        words[0] == "upgrade" || (words.size() > 1 && words[1] == "--panel") ? 2 : 1;
    if (names_file && words.size() > file) words[file] = fs::absolute(words[file]);

    StandInCloud unstarted;
    const OUTCOME_S out =
        words[0] == "help" ? run_command(unstarted, words) : ask_cloud(args.dir, words);
    fputs(out.text.c_str(), out.code ? stderr : stdout);
    return out.code;
}
