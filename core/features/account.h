/*
 * Declares the factories that build the account and plan clients over a shared core, handing
 * ownership to the caller.
 */
#pragma once
#include <memory>

#include "core/features/service_call.h"
#include "core/interface/account.h"
#include "core/service/core.h"

namespace features {

std::unique_ptr<interface::AccountClient> make_account(service::Core& core, const ServiceCall& service);
std::unique_ptr<interface::PlanClient> make_plan(service::Core& core, const ServiceCall& service);

}  // namespace features
