export { VersionFailure } from "./failure.ts";
export { WorkspaceVersionService } from "./version-service.ts";
