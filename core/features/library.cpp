#include "core/features/library.h"

namespace features {
namespace {

using core::Call;
using core::Stop;

class Library final : public interface::CoreClient {
 public:
  Library(core::Workers& workers, const ServiceCall& service) : workers_(workers), service_(service) {}

  Call<model::Me> me() override {
    return {workers_, [=, this](Stop stop) { return service_.get<model::Me>(Errors::plain, "/v1/me", stop); }};
  }

 private:
  core::Workers& workers_;
  const ServiceCall& service_;
};

}  // namespace

std::unique_ptr<interface::CoreClient> make_library(core::Workers& workers, const ServiceCall& service) {
  return std::make_unique<Library>(workers, service);
}

}  // namespace features
