export { appRoutes } from "./app-routes.ts";
export { configReply, LOCAL_CONFIG, LOCAL_ROUTES, policyReply } from "./local-routes.ts";
export { LOCAL_SERVICE_URL, LocalService } from "./local-service.ts";
export * from "./routes.ts";
