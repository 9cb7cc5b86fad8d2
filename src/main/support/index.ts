/* Says what is wrong with this installation, and carries the user's words and reports to the publisher. */

export { workspaceAccessCheck } from "./checks/workspace-access.ts";
export { type ContactService, submitContactRequestPublic, submitFeedback } from "./contact.ts";
export { checkStoredData, type DiagnosticsSources, runSupportDiagnosticsPublic } from "./diagnostics.ts";
export { submitDiagnosticsFeedbackPublic, uploadDiagnostic } from "./upload.ts";
