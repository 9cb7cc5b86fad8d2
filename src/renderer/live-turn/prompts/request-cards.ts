import planSign from "lucide-static/icons/list-checks.svg?raw";
import permissionSign from "lucide-static/icons/shield.svg?raw";
import type { HookRequest, PermissionRequest } from "../../../shared/records/index.ts";
import { isCharacterDraftTool } from "../../../shared/turn/index.ts";
import { textOf } from "../../../shared/values/index.ts";
import { client, el, t } from "../../base/index.ts";
import { renderMarkdownContent } from "../../content/index.ts";
import { permissionLabelForView } from "../status/index.ts";
import { characterSubject, mailSubject, permissionSubject, webWriteSubject } from "./permission-subject.ts";
import { actionButton, actionRow, promptCard } from "./prompt-card.ts";

/** "Always" holds for the very command or path of these; for any other tool it holds for the tool as a whole. */
const REMEMBERED_AS_ASKED: ReadonlySet<string> = new Set([
  "bash",
  "edit",
  "write",
  "patch",
  "external_directory",
]);

const WHY_ASKED: Readonly<Record<string, string>> = {
  new_top_level_without_grounding: "permission.whyNewAtTop",
  new_nested_parent_without_grounding: "permission.whyNewFolder",
};

export function permissionCard(sessionId: string, request: PermissionRequest): HTMLElement {
  const { requestId, toolName, description, input, webWrite, mailFrom } = request;
  const card = promptCard(
    permissionSign,
    t("permission.approveActionTitle"),
    permissionLabelForView(request),
  );
  const subjectOfInput = () => {
    if (isCharacterDraftTool(String(toolName))) return characterSubject(input);
    return toolName === "mail_send_mail" ? mailSubject(input, mailFrom) : permissionSubject(input);
  };
  for (const text of webWrite ? webWriteSubject(webWrite) : subjectOfInput()) {
    card.append(el("pre", "assistant-prompt-subject", { textContent: text, dir: "ltr" }));
  }
  const whyAsked = WHY_ASKED[request.decisionReason ?? ""];
  if (whyAsked) card.append(note(t(whyAsked)));
  // In a web system's record a description is a field like any other.
  const reason = webWrite ? "" : description || textOf(input?.description);
  if (reason) card.append(note(t("permission.reason", { reason })));
  const answer = (allow: boolean, options?: { remember: boolean }) => () =>
    client.respondPermission(sessionId, requestId, allow, options);
  const scope = REMEMBERED_AS_ASKED.has(String(toolName).toLowerCase()) ? "" : "Tool";
  const choices = [
    actionButton(t("permission.approve"), answer(true), { look: "btn-main" }),
    actionButton(t("permission.deny"), answer(false), { look: "btn-edged" }),
  ];
  const always = actionButton(
    t(`permission.approveRememberShort${scope}`),
    answer(true, { remember: true }),
    {
      title: t(`permission.approveRemember${scope}`),
    },
  );
  card.append(request.isAskedEachTime ? actionRow(...choices) : actionRow(...choices, always));
  return card;
}

export function planApprovalCard(sessionId: string, request: PermissionRequest): HTMLElement {
  const { requestId, planPreview, planPreviewTruncated, input } = request;
  const card = promptCard(planSign, t("plan.readyTitle"));
  const plan = (planPreview || textOf(input?.plan)).trim();
  if (plan) {
    const body = el("div", "assistant-plan-body markdown-body");
    renderMarkdownContent(body, plan);
    card.append(body);
  }
  if (planPreviewTruncated) card.append(note(t("plan.truncated")));
  const keepPlanning = { message: t("plan.keepPlanningMessage") };
  card.append(
    actionRow(
      actionButton(t("plan.approve"), () => client.respondPermission(sessionId, requestId, true), {
        look: "btn-main",
      }),
      actionButton(
        t("plan.keepPlanning"),
        () => client.respondPermission(sessionId, requestId, false, keepPlanning),
        { look: "btn-edged" },
      ),
    ),
  );
  return card;
}

export function hookCard(sessionId: string, { requestId, hookName }: HookRequest): HTMLElement {
  const card = promptCard(permissionSign, t("turn.hook.confirmTitle"), hookName || t("hook.title"));
  const answer = (allow: boolean) => () => client.respondHook(sessionId, requestId, allow);
  card.append(
    actionRow(
      actionButton(t("hook.allowTool"), answer(true), { look: "btn-main" }),
      actionButton(t("hook.denyTool"), answer(false), { look: "btn-edged" }),
    ),
  );
  return card;
}

const note = (text: string): HTMLElement =>
  el("p", "assistant-prompt-note", { textContent: text, dir: "auto" });
