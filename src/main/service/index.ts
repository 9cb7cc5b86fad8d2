export { fixedServiceProfile, normalizeBaseUrl, readServiceProfile, secureBaseUrl } from "./addresses.ts";
export { GATEWAY_TOKEN_PLACEHOLDER, GATEWAY_TOKEN_PREFIX, isGatewayToken } from "./gateway-token.ts";
export type { RuntimeDiagnostic } from "./operations.ts";
export { proxyAwareFetch } from "./proxy-fetch.ts";
export { proxyAwareSocket, proxyFor } from "./proxy-socket.ts";
export { configuredPublisherKeys } from "./publisher-keys.ts";
export { createService, type Service, type ServiceConnection } from "./service.ts";
export type * from "./types.ts";
