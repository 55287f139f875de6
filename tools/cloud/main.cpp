// rori-cloud: the stand-in cloud as a program.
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
#include <string>
#include <vector>

#include "runtime/bytes.h"
#include "storage/store_file.h"
#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/cloud_home.h"
#include "tools/cloud/stand_in_cloud.h"

namespace fs = std::filesystem;

namespace {

constexpr uint16_t API_PORT = 8443;
constexpr uint16_t MQTT_PORT = 8883;
constexpr int BIND_MS = 60000;
constexpr int REPORT_MS = 3000;
constexpr int COMMAND_TIMEOUT_S = 120;
constexpr const char* DEFAULT_PID = "homegateway00001";

constexpr const char* USAGE =
    R"(rori-cloud [--dir DIRECTORY] COMMAND

  start [--listen ADDRESS]             run the cloud and its broker here
  add FILE                             prepare a gateway's configuration file
  bind                                 let the gateway join the home
  list                                 the devices and their values
  set DEVICE DP VALUE                  switch something, wait for the report
  send DEVICE PROTOCOL DATA [MEMBERS]  send any message
  upgrade FILE VERSION                 offer the gateway a new firmware
  script JSON                          let something go wrong, such as {"fail":3}

A device is named by its id, the start of its id, or "gw".
)";

using WORDS = std::vector<std::string>;

struct OUTCOME_S {
    int code = 0;
    std::string text;
};

OUTCOME_S outcome(int ret, const std::string& good, const std::string& bad) {
    if (ret == 0) return {0, good};
    return {1, bad + " (" + std::to_string(ret) + ")\n"};
}

OUTCOME_S do_add(StandInCloud& cloud, const WORDS& words) {
    const int ret = cloud.add(words[1], words[2], words[3]);
    return outcome(ret, cloud.config(), "the uuid, authkey or pid of the file does not fit");
}

OUTCOME_S do_bind(StandInCloud& cloud, const WORDS&) {
    if (cloud.wait_home()) return {0, cloud.device_id() + " is in the home\n"};
    const int ret = cloud.bind("", BIND_MS);
    if (ret) return outcome(ret, "", "no gateway took the token; does one run, not bound yet?");
    if (!cloud.wait_session()) return {1, cloud.device_id() + " joined the home and stays away\n"};
    return {0, cloud.device_id() + " joined the home\n"};
}

OUTCOME_S do_list(StandInCloud& cloud, const WORDS&) {
    return {0, cloud.list()};
}

OUTCOME_S do_set(StandInCloud& cloud, const WORDS& words) {
    const int dp = atoi(words[2].c_str());
    std::string line;
    const int ret = cloud.set(words[1], dp, words[3], &line);
    if (ret) return outcome(ret, "", "not sent; is the device bound?");
    OUTCOME_S out = {0, line + '\n'};
    if (cloud.wait_report(words[1], dp, REPORT_MS, &line)) return {0, out.text + line + '\n'};
    return {1, out.text + "no report\n"};
}

OUTCOME_S do_send(StandInCloud& cloud, const WORDS& words) {
    std::string line;
    const int ret = cloud.send(words[1], atoi(words[2].c_str()), words[3],
                               words.size() > 4 ? words[4] : "", &line);
    return outcome(ret, line + '\n', "not sent; is the device bound, and the data JSON?");
}

OUTCOME_S do_upgrade(StandInCloud& cloud, const WORDS& words) {
    return outcome(cloud.upgrade("gw", words[1], words[2]), "offered\n",
                   "not offered; is the device bound, and the file there?");
}

OUTCOME_S do_script(StandInCloud& cloud, const WORDS& words) {
    return outcome(cloud.script(words[1]), "", "not understood");
}

struct COMMAND_S {
    const char* name;
    size_t least;  // words, with the name
    size_t most;
    OUTCOME_S (*run)(StandInCloud& cloud, const WORDS& words);
};
constexpr COMMAND_S COMMANDS[] = {
    {"add", 4, 4, do_add},       {"bind", 1, 1, do_bind}, {"list", 1, 1, do_list},
    {"set", 4, 4, do_set},       {"send", 4, 5, do_send}, {"upgrade", 3, 3, do_upgrade},
    {"script", 2, 2, do_script},
};

OUTCOME_S run_command(StandInCloud& cloud, const WORDS& words) {
    for (const auto& command : COMMANDS) {
        if (words.empty() || words[0] != command.name) continue;
        if (words.size() < command.least || words.size() > command.most) break;
        return command.run(cloud, words);
    }
    return {2, USAGE};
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

// Returns the text member; a missing one gets the given value first.
std::string text_or(cJSON* root, const char* name, const std::string& otherwise) {
    if (!cJSON_IsString(cJSON_GetObjectItem(root, name))) {
        cJSON_DeleteItemFromObject(root, name);
        cJSON_AddStringToObject(root, name, otherwise.c_str());
    }
    return json_string(root, name);
}

OUTCOME_S add_gateway(const std::string& dir, const std::string& path) {
    const bool exists = fs::exists(path);
    const JSON_PTR root(exists ? cJSON_Parse(cloud_read_file(path).c_str()) : cJSON_CreateObject());
    if (!cJSON_IsObject(root.get())) return {1, path + " is no JSON object\n"};
    const std::string uuid = text_or(root.get(), "uuid", "rori" + cloud_random_text(12));
    const std::string auth_key = text_or(root.get(), "authkey", cloud_random_text(32));
    const std::string pid = text_or(root.get(), "pid", DEFAULT_PID);
    text_or(root.get(), "storage_path", "/customer/nbx/");

    OUTCOME_S out = ask_cloud(dir, {"add", uuid, auth_key, pid});
    if (out.code) return out;
    if (!cJSON_IsObject(cJSON_GetObjectItem(root.get(), "rori"))) {
        cJSON_DeleteItemFromObject(root.get(), "rori");
        cJSON_AddObjectToObject(root.get(), "rori");
    }
    cJSON* rori = cJSON_GetObjectItem(root.get(), "rori");
    cJSON_DeleteItemFromObject(rori, "cloud");
    json_add(rori, "cloud", out.text);

    char* printed = cJSON_Print(root.get());
    const std::string text = std::string(printed) + '\n';
    cJSON_free(printed);
    if (replace_file(fs::absolute(path), bytes_of(text)) != 0)
        return {1, path + " cannot be written\n"};
    return {0, uuid + " added, " + path + (exists ? " completed\n" : " made\n")};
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

    OUTCOME_S out = {2, USAGE};
    if (words.size() == 2 && words[0] == "add") {
        out = add_gateway(args.dir, words[1]);
    } else if (!words.empty() && words[0] != "add" && words[0] != "start") {
        // The cloud runs in another directory.
        if (words[0] == "upgrade" && words.size() == 3) words[1] = fs::absolute(words[1]);
        out = ask_cloud(args.dir, words);
    }
    fputs(out.text.c_str(), out.code ? stderr : stdout);
    return out.code;
}
