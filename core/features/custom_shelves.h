/*
 * Declares the lookup of an account's shelves, handed back by value.
 */
#pragma once
#include <vector>

#include "core/model/my_shelf.h"
#include "core/service/account.h"

namespace features {

std::vector<model::MyShelf> custom_shelves(const service::Account& account);

}  // namespace features
