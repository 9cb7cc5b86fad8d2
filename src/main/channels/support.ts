/*
 * Passes the page's feedback, contact requests and diagnostics on to the support functions. Each
 * handler checks the shape of its input and adds what the page does not supply, such as the device
 * id or the workspace path.
 */
import { z } from "zod";
import { assistantMembers as members } from "../../shared/channels/index.ts";
import type { ShellChannels } from "../../shell/index.ts";
import { getDeviceId } from "../identity/index.ts";
import type { Service } from "../service/index.ts";
import {
  type ContactService,
  type DiagnosticsSources,
  runSupportDiagnosticsPublic,
  submitContactRequestPublic,
  submitDiagnosticsFeedbackPublic,
  submitFeedback,
} from "../support/index.ts";
import { fields, serve, text } from "./serve.ts";

export function registerSupportChannels(
  channels: ShellChannels,
  sources: DiagnosticsSources & ContactService & Pick<Service, "reportRuntimeDiagnostic">,
  activeWorkspacePath: () => string,
): void {
  const letter = { name: text, email: text, subject: text, message: text };
  // Attachments must be a list, but its entries are unchecked here and reach submitFeedback as
  // unknown values.
  const feedback = fields({ ...letter, category: text, attachments: z.array(z.unknown()).optional() });
  serve(channels, members.submitFeedback, [feedback]).with((input) =>
    submitFeedback(sources, getDeviceId(), input),
  );
  const contact = fields({ ...letter, company: text, phone: text, source: text });
  // An empty source becomes "desktop-contact"; a source that the page names is kept.
  serve(channels, members.submitContact, [contact]).with((input) =>
    submitContactRequestPublic(sources, { ...input, source: input.source || "desktop-contact" }),
  );
  // The path is asked for at each run, so it follows a change of workspace after registration.
  serve(channels, members.runSupportDiagnostics, []).with(() =>
    runSupportDiagnosticsPublic(sources, { workspacePath: activeWorkspacePath() }),
  );
  const report = fields({ message: text, diagnostic: z.unknown().optional() });
  serve(channels, members.submitDiagnosticsFeedback, [report]).with((input) =>
    submitDiagnosticsFeedbackPublic(sources, input),
  );
}
