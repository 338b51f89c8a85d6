// The server's features: what FEAT_getFeatureList and its like tell.
#pragma once

#include <string>
#include <utility>
#include <vector>

namespace tanvoro {

class Server;

class Features {
public:
    explicit Features(Server &server);

    void set(const std::string &name, const std::string &value);
    void remove(const std::string &name);
    /// The server's feature options are a list of their own.
    void set_option(const std::string &name, const std::string &value);

private:
    using List = std::vector<std::pair<std::string, std::string>>;
    void set(List &list, const std::string &name, const std::string &value);

    Server &server_;
    List features_;
    List options_;
};

} // namespace tanvoro
