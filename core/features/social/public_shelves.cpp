/*
 * Lets the app look at the custom shelves another reader shows. Each method hands its work to
 * `asking` and returns the call, and the handle and shelf id are checked inside that work, before
 * any request. Nothing is stored, so each call asks the service.
 */
#include "core/api_client/profiles.h"
#include "core/features/asking.h"
#include "core/features/invalid.h"
#include "core/features/makers.h"
#include "core/interface/social.h"

namespace features {
namespace {

class PublicShelves final : public interface::PublicShelvesClient {
 public:
  explicit PublicShelves(const Context& context) : context_(context) {}

  core::Call<model::Page<model::CustomShelf>> userCustomShelves(std::string typed,
                                                                std::optional<std::string> cursor) override {
    // The arguments are copied into the lambda, as it may run after this method has returned.
    return asking(context_, [=](const Asking& service) {
      const std::string handle = valid(model::check_handle(typed));
      return service.ask(api_client::user_page<model::CustomShelf>(handle, "/custom-shelves", cursor, {}));
    });
  }

  core::Call<model::PublicShelfPage> customShelfPage(std::string typed, core::Id shelf,
                                                     std::optional<std::string> cursor) override {
    return asking(context_, [=](const Asking& service) {
      const std::string handle = valid(model::check_handle(typed));
      const std::string path = "/custom-shelves/" + valid("shelf_id", shelf).text();
      // The works are begun first, so they load while the shelf itself is asked for. Only the
      // works are paged by `cursor`.
      const auto works =
          service.begin(api_client::user_page<model::CustomShelfWork>(handle, path + "/works", cursor, {}));
      return model::PublicShelfPage{service.get<model::CustomShelf>(api_client::user_address(handle, path)),
                                    works.wait(service.stop)};
    });
  }

 private:
  const Context context_;
};

}  // namespace

std::unique_ptr<interface::PublicShelvesClient> make_public_shelves(const Context& context) {
  return std::make_unique<PublicShelves>(context);
}

}  // namespace features
