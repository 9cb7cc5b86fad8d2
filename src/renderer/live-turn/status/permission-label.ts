/*
 * Turns a permission request into one short label by trying cases in a fixed order, where the
 * first that fits wins. Web writes and kept skills come first, then tools recognised by ownToolOf,
 * then the table of kinds, and last the request's own title or name. A request from a sub-agent
 * gets the same label behind a prefix.
 */
import type { PermissionRequest } from "../../../shared/records/index.ts";
import {
  buildToolPreviewLabel,
  isFileWritingTool,
  ownToolOf,
  readToolInput,
  webLookUpIn,
} from "../../../shared/turn/index.ts";
import { t } from "../../base/index.ts";
import { mediaPreviewLabels } from "../model/index.ts";

/**
 * Keys are matched exactly, case included: "bash" finds its kind, while "Bash" falls through to
 * the title or name.
 */
const PERMISSION_KIND_KEYS: ReadonlyMap<string, string> = new Map([
  ["bash", "permission.kind.bash"],
  ["write", "permission.kind.write"],
  ["read", "permission.kind.read"],
  ["read_private", "permission.kind.read"],
  ["list_private", "permission.kind.read"],
  ["tell_private_tasks", "permission.kind.tasks"],
  ["tell_private_mail", "permission.kind.sentMail"],
  ["webfetch", "permission.kind.webfetch"],
  ["websearch", "permission.kind.websearch"],
  ["mail_send_mail", "permission.kind.sendMail"],
  ["show_secrets", "permission.kind.showSecrets"],
  ["external_directory", "permission.kind.externalDirectory"],
]);

type Request = Partial<
  Pick<PermissionRequest, "toolName" | "title" | "input" | "subagent" | "webWrite" | "keptSkill">
>;

/** What a permission request asks to allow, in a few words. */
export function permissionLabelForView({
  toolName = "",
  title = "",
  input,
  subagent,
  webWrite,
  keptSkill,
}: Request): string {
  const prefix = subagent?.sessionId ? `${t("subagent.promptPrefix")} · ` : "";
  if (webWrite)
    return `${prefix}${t("permission.kind.webWrite", { system: webWrite.systemName, action: webWrite.title })}`;
  if (keptSkill) return `${prefix}${t("permission.kind.keepSkill", { name: keptSkill.name })}`;
  // When the whole command is a web look-up, the look-up's tool replaces the shell's name, so the
  // kind below is chosen by what the command does.
  const lookUp = webLookUpIn(readToolInput(input, "command"));
  const name = lookUp?.isAll ? lookUp.tool : toolName.trim();
  const kind = PERMISSION_KIND_KEYS.get(name) ?? (isFileWritingTool(name) && "permission.kind.edit");
  const own = ownToolOf(toolName);
  if (own?.server.wording === "browser")
    return `${prefix}${t(own.tool === "browser_navigate" ? "permission.kind.webfetch" : "permission.kind.browser")}`;
  if (own?.tool === "job_start") return `${prefix}${t("permission.kind.job")}`;
  if (own?.server.wording === "largeFile") return `${prefix}${mediaPreviewLabels().largeFile}`;
  // An own tool that also has a kind skips this and gets the kind's wording with its title below.
  if (own && !kind) return `${prefix}${buildToolPreviewLabel(toolName, {}, mediaPreviewLabels())}`;
  if (kind) return `${prefix}${t(kind)}${title && `（${title}）`}`;
  return `${prefix}${title || name || t("turn.permission.toolFallback")}`;
}
