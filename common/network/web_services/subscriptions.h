// subscriptions.h: who gets the events of which service (WS-Eventing).
#pragma once

#include "common/network/web_services/web_service.h"

constexpr std::size_t most_subscriptions = 32;  // of all computers, to all services

// The operations of a subscriber. `service` is null when the request wasn't sent to a service.
soap_result subscriptions_subscribe(const web_service *service, service_call &call);
soap_result subscriptions_renew(const web_service *service, service_call &call);
soap_result subscriptions_get_status(const web_service *service, service_call &call);
soap_result subscriptions_unsubscribe(const web_service *service, service_call &call);
