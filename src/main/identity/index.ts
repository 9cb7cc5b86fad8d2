export { getDeviceId } from "./device-id.ts";
export * from "./owner-scope.ts";
