import planSign from "lucide-static/icons/list-checks.svg?raw";
import permissionSign from "lucide-static/icons/shield.svg?raw";
import type { HookRequest, PermissionRequest } from "../../../shared/records/index.ts";
import { directionOf } from "../../../shared/text-direction/index.ts";
import { isFileWritingTool, readToolInput, showHiddenSigns, tellOfMail } from "../../../shared/turn/index.ts";
import { recordsOf, textOf } from "../../../shared/values/index.ts";
import {
  client,
  directedLines,
  directionAround,
  el,
  getLocale,
  namesInOrder,
  sentenceFor,
  t,
  tellNames,
} from "../../base/index.ts";
import { renderMarkdownContent, showFile } from "../../content/index.ts";
import { permissionLabelForView } from "../status/index.ts";
import {
  commandSubject,
  mailSubject,
  permissionSubject,
  readingSubject,
  type Subject,
  webWriteSubject,
  writeSubject,
} from "./permission-subject.ts";
import { actionButton, actionRow, openCardLater, promptCard } from "./prompt-card.ts";

const GROUNDS = ["new_top_level_without_grounding", "new_nested_parent_without_grounding"];

/** What is at stake, by the host's code for it. */
const STAKES: ReadonlySet<string> = new Set([
  ...GROUNDS,
  "wipes_disk_or_home",
  "may_wipe_home",
  "wipes_workspace",
  "deletes",
  "publishes",
  "overwrites_remote",
  "replaces_remote",
  "controls_machine",
  "runs_download",
  "changes_outside",
  "reads_outside",
  "shows_secrets",
  "needs_network",
  "wants_more_reach",
  "opens_unnamed_address",
  "opens_local_page",
  "sends_private_words",
  "acts_in_users_name",
  "acts_on_page",
  "keeps_skill",
  "git_runs_it",
  "opens_private",
  "changes_git",
  "cannot_be_read",
]);

const DESTROYS: ReadonlySet<string> = new Set([
  "wipes_disk_or_home",
  "may_wipe_home",
  "wipes_workspace",
  "deletes",
  "overwrites_remote",
  "replaces_remote",
]);

export function permissionCard(sessionId: string, request: PermissionRequest): HTMLElement {
  const { requestId, description, input, webWrite, keptSkill, always } = request;
  const { decisionReason = "", withoutVersion, largeFiles, mailAnswered, onlyNamed, opened = [] } = request;
  const card = promptCard(
    permissionSign,
    t("permission.approveActionTitle"),
    permissionLabelForView(request),
  );
  const destroys = DESTROYS.has(decisionReason);
  if (STAKES.has(decisionReason)) {
    const stake = note(t(`permission.why.${decisionReason}`, { names: tellNames(opened) }));
    stake.className = `assistant-prompt-stake${destroys ? " is-grave" : ""}`;
    card.append(stake);
  }
  if (withoutVersion) {
    const warning = note(
      largeFiles
        ? t("permission.largeFiles", { names: tellNames(largeFiles) })
        : t("permission.withoutVersion"),
    );
    warning.className = "assistant-prompt-stake is-grave";
    card.append(warning);
  }
  for (const mail of request.mailsBefore ?? []) {
    const told = note(sentenceFor(tellOfMail(mail, getLocale())) ?? "");
    // Another mail to the same person is an ordinary thing.
    if (mail.isSame || !mail.isConfirmed) told.className = "assistant-prompt-stake is-grave";
    card.append(told);
  }
  if (mailAnswered?.isOthers) {
    const warning = note(t("code.MAIL_ANSWERS_OTHERS"));
    warning.className = "assistant-prompt-stake is-grave";
    card.append(warning);
  }
  if (onlyNamed) {
    const told = note(t("code.MAIL_ADDRESS_NAMED", { to: onlyNamed }));
    // Most such addresses are honest.
    told.className = "assistant-prompt-stake";
    card.append(told);
  }
  // In a web system's record a description is a field like any other.
  const reason = webWrite ? "" : description || textOf(input?.description);
  if (reason) card.append(note(t("permission.reason", { reason })));
  const command = showHiddenSigns(readToolInput(input, "command"));
  // In a letter or a form each line has its own side.
  const isInWords = keptSkill || /^(?:mail_send_mail$|playwright_)/.test(request.toolName);
  const block = (text: string) => {
    const [first = "", ...others] = text.split("\n");
    // A command never runs from the right.
    const dir = isInWords ? "auto" : text === command ? "ltr" : directionOf(first, directionAround());
    const subject = el("pre", "assistant-prompt-subject", { dir });
    if (isInWords) subject.append(text);
    else if (text === command) subject.append(...namesInOrder(text));
    else subject.append(lineInOrder(first), ...others.flatMap((line) => ["\n", lineInOrder(line)]));
    return subject;
  };
  const { shown, folded } = subjectOf(request);
  const blocks = shown.map(block);
  if (isMail(request) && blocks[0]) linkAttachments(blocks[0], input);
  for (const words of isInWords ? blocks.flatMap((one) => [...one.childNodes]) : [])
    if (words instanceof Text) words.replaceWith(...directedLines(words.data, true));
  card.append(...blocks);
  if (folded.length > 0) {
    const details = el("details", "assistant-prompt-details");
    details.append(el("summary", "", { textContent: t("permission.details") }), ...folded.map(block));
    card.append(details);
  }
  const answer = (allow: boolean, options?: { remember: boolean }) => () =>
    client.respondPermission(sessionId, requestId, allow, options);
  const names = always?.names ?? [];
  const shownNames = always?.kind === "program" ? names : names.map(lastName);
  const named = { name: shownNames.join(", "), names: names.join(", ") };
  // One answer holds for all pages of a site.
  const isForSite = always?.kind === "site";
  const approval = isForSite
    ? "permission.always.site"
    : keptSkill
      ? "permission.keep"
      : "permission.approve";
  const choices = [
    actionButton(t(approval), answer(true), {
      look: destroys ? "btn-grave" : "btn-main",
      ...(isForSite && { title: t("permission.alwaysNote.site", named) }),
    }),
    actionButton(t("permission.deny"), answer(false), { look: "btn-edged" }),
  ];
  if (always && !isForSite)
    choices.push(
      actionButton(t(`permission.always.${always.kind}`, named), answer(true, { remember: true }), {
        title: t(`permission.alwaysNote.${always.kind}`, named),
      }),
    );
  card.append(actionRow(...choices));
  return card;
}

/** Each runs in its own direction, on the side where the first one begins. */
const lineInOrder = (textContent: string) => el("bdi", "", { textContent });

export const isMail = ({ toolName }: Pick<PermissionRequest, "toolName">): boolean =>
  toolName === "mail_send_mail";

/** Whoever sends a file in their own name wants to look at it first. The files stand last, in their order. */
function linkAttachments(head: HTMLElement, input: PermissionRequest["input"]): void {
  for (const { path } of recordsOf(input?.attachments).reverse()) {
    const text = head.firstChild;
    const name = showHiddenSigns(textOf(path));
    const start = text instanceof Text && name ? text.data.lastIndexOf(name) : -1;
    if (!(text instanceof Text) || start < 0) continue;
    const link = el("a", "", {
      ...{ href: "#", title: t("file.open"), fileName: name },
      onClick(event: MouseEvent) {
        event.preventDefault();
        showFile(textOf(path));
      },
    });
    const rest = text.splitText(start);
    rest.data = rest.data.slice(name.length);
    rest.before(link);
  }
}

/** One answer for several mails, below their own cards: it holds for those that could be read there. */
export function mailsCard(sessionId: string, mails: readonly PermissionRequest[]): HTMLElement {
  const count = mails.length;
  const card = promptCard(permissionSign, t("permission.mails.title", { count }));
  const answerAll = (allow: boolean) => async () => {
    const answers = await Promise.all(
      mails.map(({ requestId }) => client.respondPermission(sessionId, requestId, allow)),
    );
    return answers.find(({ ok }) => !ok) ?? ({ ok: true } as const);
  };
  card.append(
    actionRow(
      actionButton(t("permission.mails.approve", { count }), answerAll(true), { look: "btn-main" }),
      actionButton(t("permission.mails.deny"), answerAll(false), { look: "btn-edged" }),
    ),
  );
  openCardLater(card);
  return card;
}

/** Of a folder. Hosts have no path. */
const lastName = (name: string) => name.split(/[/\\]/).findLast(Boolean) ?? name;

function subjectOf(request: PermissionRequest): Subject {
  const { toolName, input, webWrite, keptSkill } = request;
  const whole = (shown: readonly string[]) => ({ shown, folded: [] });
  if (keptSkill) return whole(keptSkill.description ? [keptSkill.description] : []);
  if (webWrite) return whole(webWriteSubject(webWrite));
  if (isMail(request)) return mailSubject(input, request);
  if (isFileWritingTool(toolName)) return whole(writeSubject(input));
  if (toolName === "show_secrets") return readingSubject(input);
  return readToolInput(input, "command") ? commandSubject(request) : permissionSubject(input);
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
