import "./packs.css";
import "./texts/index.ts";

export { confirmWorkspacePackExport } from "./export-dialog.ts";
export { withProgress } from "./progress.ts";
export { reviewWorkspacePackage } from "./review.ts";
