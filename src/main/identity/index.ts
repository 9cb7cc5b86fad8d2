export { getDeviceId } from "./device-id.ts";
export { DeviceIdentity } from "./device-identity.ts";
export * from "./owner-scope.ts";
