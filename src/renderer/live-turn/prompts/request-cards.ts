import planSign from "lucide-static/icons/list-checks.svg?raw";
import permissionSign from "lucide-static/icons/shield.svg?raw";
import cross from "lucide-static/icons/x.svg?raw";
import type {
  EarlierMail,
  HookRequest,
  KnownMarks,
  PermissionRequest,
} from "../../../shared/records/index.ts";
import { directionOf, withoutOrderSigns } from "../../../shared/text-direction/index.ts";
import {
  isFileWritingTool,
  mailRecipients,
  readToolInput,
  showHiddenSigns,
  tellOfMail,
  wordsOfMail,
} from "../../../shared/turn/index.ts";
import {
  distinct,
  firstNames,
  type LooseRecord,
  recordsOf,
  shorten,
  textOf,
} from "../../../shared/values/index.ts";
import {
  besideEachOther,
  besideLabel,
  client,
  directedLines,
  directionAround,
  el,
  getDateLocale,
  icon,
  isRtl,
  namesInOrder,
  sentenceFor,
  t,
  tellNames,
  workspaceFolderOf,
} from "../../base/index.ts";
import { renderMailPage, renderMarkdownContent, showFile } from "../../content/index.ts";
import { permissionLabelForView } from "../status/index.ts";
import { contentsLine, wereWarningsShown } from "./attached-contents.ts";
import { areSubjectsAlike, differencesAmong, wordsOfPage } from "./parts-of-mail.ts";
import {
  type Block,
  commandSubject,
  lastName,
  mailSubject,
  type Passage,
  permissionSubject,
  readingSubject,
  type SentFile,
  type Subject,
  toldOf,
  webWriteSubject,
  writeSubject,
  writtenOut,
} from "./permission-subject.ts";
import { actionButton, actionRow, answerOnPress, openCardLater, promptCard } from "./prompt-card.ts";
import {
  filesOfSeveral,
  fileWarnings,
  isUnchecked,
  isUsual,
  mayArriveTwice,
  namesOf,
  ofFile,
  sentenceOf,
  sharedWarnings,
  warningsOf,
} from "./warnings-of-mails.ts";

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
  "deletes_remote",
  "controls_machine",
  "runs_download",
  "changes_outside",
  "reads_outside",
  "shows_secrets",
  "needs_network",
  "wants_more_reach",
  "ends_jobs",
  "opens_unnamed_address",
  "opens_local_page",
  "sends_private_words",
  "acts_in_users_name",
  "acts_on_page",
  "keeps_skill",
  "git_runs_it",
  "opens_private",
  "lists_private",
  "tells_tasks",
  "tells_mail",
  "ends_private",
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

/** To a press that came before the card could say what its files hold. */
const LOOK_AGAIN = { ok: false, error: "FILES_HOLD_MORE" } as const;

/** Of removed files. It stands for more, too. */
const MOST_COUNTED = 1000;

/** In UTF-16 units, of each mail's own words where several are answered at once. */
const MOST_OF_EACH = 120;

/** What the turn and the mails that wait beside this request tell of it. */
interface Surroundings {
  /** The turn has looked on the web for something, and what it sends now may be made up. */
  readonly foundNothing: boolean;
  /** Sentences on files that go to others, too. */
  readonly sharedFiles: readonly string[];
}

export function permissionCard(
  sessionId: string,
  request: PermissionRequest,
  { foundNothing, sharedFiles }: Surroundings,
): HTMLElement {
  const { requestId, description, input, webWrite, keptSkill, always } = request;
  const {
    decisionReason = "",
    withoutVersion,
    largeFiles,
    mailsBefore = [],
    isAskedAgain,
    filesRenewed,
    endsJobs,
    opened = [],
    closedByTovix,
    publishes = [],
    publishesUnclear = [],
    publishesSecret = [],
    publishesUnfinished = [],
    publishesConflicts = [],
    removedOutside,
    atRiskOutside = [],
    alsoDoes = [],
    deletesOnServers = [],
    lostOnServers = [],
  } = request;
  const card = promptCard(
    permissionSign,
    t("permission.approveActionTitle"),
    permissionLabelForView(request),
  );
  const destroys = DESTROYS.has(decisionReason);
  const warn = (text: string, isGrave = false) => card.append(stake(text, isGrave));
  const does = [decisionReason, ...alsoDoes].filter((reason) => STAKES.has(reason));
  const gravest = does.filter((reason) => DESTROYS.has(reason));
  for (const reason of new Set([...gravest, ...does])) {
    const isOutside = reason === "deletes" && removedOutside !== undefined;
    // They stand below, one by one.
    const isList = reason === "opens_private" && Array.isArray(input?.paths);
    const ground = isOutside ? "deletes_outside" : isList ? "opens_several" : reason;
    const why = t(`permission.why.${ground}`, {
      names: tellNames(endsJobs ?? opened),
    });
    const count = removedOutside === MOST_COUNTED ? `${MOST_COUNTED}+` : removedOutside;
    warn(
      isOutside && count ? `${why} ${t("permission.removedFiles", { count })}` : why,
      DESTROYS.has(reason),
    );
  }
  if (atRiskOutside.length > 0)
    warn(t("permission.atRiskOutside", { names: tellNames(atRiskOutside.map(showHiddenSigns)) }));
  if (deletesOnServers.length > 0)
    warn(t("permission.deletesOnServers", { names: tellNames(deletesOnServers) }), destroys);
  if (lostOnServers.length > 0) {
    const commits = lostOnServers.map((lost) => t("permission.lostOf", { ...lost }));
    warn(t("permission.lostOnServers", { commits: firstNames(commits) }), true);
  }
  if (closedByTovix) warn(t("permission.closedByTovix", { names: tellNames(closedByTovix) }));
  // In a web system's record a description is a field like any other.
  const reason = webWrite ? "" : description || textOf(input?.description);
  if (reason) card.append(note(t("permission.reason", { reason })));
  const command = showHiddenSigns(readToolInput(input, "command"));
  // In a letter or a form each line has its own side.
  const isInWords = keptSkill || /^(?:mail_send_mail$|playwright_)/.test(request.toolName);
  const around = {
    workspace: workspaceFolderOf(sessionId),
    mail: isMail(request) ? wordsOfMail(input ?? {}, peopleOf(request)) : "",
    knownMarks: request.knownMarks ?? [],
  };
  const { shown, folded } = subjectOf(request);
  const block = (passages: Block) => {
    const [{ page } = {}] = passages;
    if (page) return renderMailPage({ ...page, title: t("permission.formatted") });
    const text = writtenOut(passages);
    const [first = "", ...others] = text.split("\n");
    // A command never runs from the right.
    const dir = isLabelled(passages)
      ? pageDirection()
      : isInWords
        ? "auto"
        : text === command
          ? "ltr"
          : directionOf(first, directionAround());
    const subject = el("pre", "assistant-prompt-subject", { dir });
    // Many want to read a mail as a whole before it goes. Of a formatted one, that part stands above its plain words.
    if (isMail(request) && passages === shown[0]) subject.classList.add("is-people");
    else if (isMail(request) && !isLabelled(passages) && !input?.html) subject.classList.add("is-letter");
    if (isInWords) subject.append(...linesOf(passages.map((one) => inWords(one, around))));
    else if (text === command) subject.append(...namesInOrder(text));
    else subject.append(lineInOrder(first), ...others.flatMap((line) => ["\n", lineInOrder(line)]));
    return subject;
  };
  card.append(...shown.map(block));
  if (folded.length > 0) {
    const details = el("details", "assistant-prompt-details");
    details.append(el("summary", "", { textContent: t("permission.details") }), ...folded.map(block));
    card.append(details);
  }
  // A long mail has its beginning out of view when its button is pressed.
  if (publishes.length > 0) warn(t("permission.publishesWork", { names: tellNames(publishes) }), true);
  if (publishesUnclear.length > 0)
    warn(t("permission.publishesUnclear", { names: tellNames(publishesUnclear) }));
  if (publishesUnfinished.length > 0) {
    const names = tellNames(publishesUnfinished.map(({ file }) => file));
    const titles = tellNames(distinct(publishesUnfinished.map(({ title }) => title)));
    warn(t("permission.publishesUnfinished", { names, titles }), true);
  }
  if (publishesConflicts.length > 0)
    warn(t("permission.publishesConflicts", { names: tellNames(publishesConflicts) }), true);
  if (publishesSecret.length > 0)
    warn(t("permission.publishesSecret", { names: tellNames(publishesSecret) }), true);
  if (withoutVersion)
    warn(
      largeFiles
        ? t("permission.largeFiles", { names: tellNames(largeFiles) })
        : t("permission.withoutVersion"),
      true,
    );
  const tellOf = (mail: EarlierMail) => sentenceFor(tellOfMail(mail, getDateLocale(), tellNames)) ?? "";
  for (const mail of mailsBefore) if (!isUsual(mail)) warn(tellOf(mail), true);
  for (const text of sharedFiles) warn(text, true);
  for (const warning of warningsOf(request)) warn(sentenceOf(warning), warning.isGrave);
  if (isMail(request))
    card.append(fileWarnings([request], [card], ({ text, isGrave }) => stake(text, isGrave)));
  if (foundNothing && isMail(request)) card.append(note(t("permission.foundNothing")));
  card.append(...mailsBefore.filter(isUsual).map((mail) => note(tellOf(mail))));
  const answer = (allow: boolean, options?: { remember: boolean }) => async () =>
    allow && isMail(request) && !(await wereFilesRead(card))
      ? LOOK_AGAIN
      : client.respondPermission(sessionId, requestId, allow, options);
  const names = always?.names ?? [];
  const shownNames = always?.kind === "program" ? names : names.map(lastName);
  const named = { name: shownNames.join(", "), names: names.join(", ") };
  // One answer holds for all pages of a site.
  const isForSite = always?.kind === "site";
  const approval = isForSite
    ? "permission.always.site"
    : keptSkill
      ? "permission.keep"
      : decisionReason === "ends_private"
        ? "permission.openToAll"
        : ["opens_private", "lists_private"].includes(decisionReason)
          ? "permission.openHere"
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
  if (isAskedAgain)
    card.append(
      note(
        filesRenewed
          ? t("permission.renewed", { names: tellNames(filesRenewed) })
          : t("permission.askedAgain"),
      ),
    );
  card.append(actionRow(...choices));
  return card;
}

/** Each runs in its own direction, on the side where the first one begins. */
const lineInOrder = (textContent: string) => el("bdi", "", { textContent });

export const isMail = ({ toolName }: Pick<PermissionRequest, "toolName">): boolean =>
  toolName === "mail_send_mail";

const pageDirection = () => (isRtl() ? "rtl" : "ltr");

/** All its lines begin with words of ours, or belong to such a line. */
const isLabelled = (block: Block): boolean => block.every(({ isRow, files }) => isRow || files);

type Line = readonly (string | HTMLElement)[];

const linesOf = (lines: readonly Line[]): Line =>
  lines.flatMap((line, index) => (index > 0 ? ["\n", ...line] : line));

/** What a card's files are told by. */
interface Around {
  readonly workspace: string;
  readonly mail: string;
  readonly knownMarks: readonly KnownMarks[];
}

/** Its sender, and by their own mail whom it answers: their address alone may lack the name with which they sign their files. */
const peopleOf = ({ mailFrom = "", mailAnswered }: PermissionRequest): string =>
  mailAnswered && !mailAnswered.isOthers ? `${mailFrom}\n${mailAnswered.from}` : mailFrom;

/** Only the names of fields are ours: within a text, words before a colon belong to their line. */
function inWords({ name, text = "", isRow, direction, files }: Passage, around: Around): Line {
  const lines =
    files?.map((file) => fileLine(file, around)) ?? (isRow ? text.split("\n").map(besideEachOther) : []);
  if (name === undefined) return directedLines(text);
  if (lines.length > 0) return [lines.length > 1 ? `${name}:\n` : `${name}: `, ...linesOf(lines)];
  if (text.includes("\n")) return [`${name}:\n`, ...directedLines(text, direction)];
  return text ? [`${name}: `, besideLabel(text, direction)] : [`${name}:`];
}

/** Whoever sends a file in their own name wants to look at it first. Its name tells it from others, so that stands first. */
function fileLine({ path, ownName, sentAs }: SentFile, { workspace, mail, knownMarks }: Around): Line {
  const shown = showHiddenSigns(path);
  const name = showHiddenSigns(ownName) || lastName(shown);
  const link = el("a", "", {
    ...{ href: "#", title: shown, fileName: name },
    onClick(event: MouseEvent) {
      event.preventDefault();
      showFile(path);
    },
  });
  const folder = ownName ? "" : folderOf(shown, workspace);
  const words = `${mail}\n${sentAs || name}`;
  const known = knownMarks.flatMap(({ file, code }) => (file === path ? code : []));
  return [
    link,
    ...(sentAs && showHiddenSigns(sentAs) !== name
      ? [isRtl() ? " ← " : " → ", el("bdi", "", { fileName: showHiddenSigns(sentAs) })]
      : []),
    ...(folder ? [" · ", el("bdi", "", { fileName: folder })] : []),
    ofFile(name, contentsLine(path, { words, knownMarks: known })),
  ];
}

/** From the workspace on. Empty for a hidden one there, as that of the assistant's working files. */
function folderOf(path: string, workspace: string): string {
  const folder = path.slice(0, Math.max(0, path.lastIndexOf(lastName(path)) - 1));
  const within = workspace && folder.startsWith(workspace) ? folder.slice(workspace.length) : null;
  if (within === null || !/^(?:[/\\]|$)/.test(within)) return folder;
  return within.startsWith(".", 1) ? "" : within.slice(1);
}

/** Its buttons are closed meanwhile, and it says why. */
async function wereFilesRead(card: HTMLElement): Promise<boolean> {
  const reason = note(t("permission.readsFiles"));
  card.append(reason);
  try {
    return await wereWarningsShown();
  } finally {
    reason.remove();
  }
}

interface MailGroup {
  readonly mails: readonly PermissionRequest[];
  /** Those that wait beside them, and are not answered here. */
  readonly others: readonly PermissionRequest[];
  /** What attached files hold is read after the mails' own cards stand. */
  readonly cards: readonly HTMLElement[];
  readonly foundNothing: boolean;
}

/**
 * What may arrive twice is answered apart, so that nobody sends it again along with the rest, and each mail whose files nobody could check
 * on its own card alone.
 */
export function groupsOfMails(mails: readonly PermissionRequest[]): PermissionRequest[][] {
  const checked = mails.filter((mail) => !isUnchecked(mail));
  return [checked.filter(mayArriveTwice), checked.filter((mail) => !mayArriveTwice(mail))].filter(
    ({ length }) => length > 1,
  );
}

/**
 * One answer for several mails, below their own cards. Those are long, so it names all that it holds for once more, where
 * one that goes to the wrong person stands beside the others, and repeats what they warn of.
 */
export function mailsCard(sessionId: string, { mails, others, cards, foundNothing }: MailGroup): HTMLElement {
  const count = mails.length;
  const isRepeated = mails.some(mayArriveTwice);
  const title = isRepeated ? "repeated" : others.length > 0 ? "others" : "title";
  const card = promptCard(permissionSign, t(`permission.mails.${title}`, { count }));
  const repeated = addressesOfSeveral(mails);
  if (repeated.length > 0)
    card.append(stake(t("permission.mails.sameTo", { to: tellNames(repeated) }), true));
  for (const { path, mails: all } of filesOfSeveral([...mails, ...others]))
    if (all.some((mail) => mails.includes(mail)))
      card.append(stake(t("permission.mails.sameFile", { name: fileNameOf(path), to: namesOf(all) }), true));
  for (const { text, isGrave } of sharedWarnings(mails)) card.append(stake(text, isGrave));
  card.append(fileWarnings(mails, cards, ({ text, isGrave }) => stake(text, isGrave)));
  if (foundNothing) card.append(note(t("permission.foundNothing")));
  const unchecked = others.filter(isUnchecked);
  const twice = isRepeated ? [] : others.filter((mail) => !isUnchecked(mail));
  if (twice.length > 0) card.append(note(t("permission.mails.leftOut", { to: namesOf(twice) })));
  if (unchecked.length > 0)
    card.append(note(t("permission.mails.leftUnchecked", { to: namesOf(unchecked) })));
  const list = el("pre", "assistant-prompt-subject", { dir: pageDirection() });
  // Nobody finds the one that a warning is about among sixty lines.
  const inDoubt = mails.filter((mail) => warningsOf(mail).some(({ isGrave }) => isGrave));
  const warnedOf = mails.filter((mail) => warningsOf(mail).length > 0);
  const listed = distinct([...inDoubt, ...warnedOf, ...mails]);
  const own = differencesAmong(
    listed.map(({ input }) => textOf(input?.text) || wordsOfPage(textOf(input?.html))),
  );
  const files = namesOfFiles(mails, workspaceFolderOf(sessionId));
  list.append(
    ...linesOf(
      listed.map((mail, index) => [
        refusingButton(sessionId, mail),
        ...mailInShort(mail.input, files, own[index]),
      ]),
    ),
  );
  card.append(list);
  const answerAll = (allow: boolean) => async () => {
    if (allow && !(await wereFilesRead(card))) return LOOK_AGAIN;
    const answers = await Promise.all(
      mails.map(({ requestId }) => client.respondPermission(sessionId, requestId, allow)),
    );
    return answers.find(({ ok }) => !ok) ?? ({ ok: true } as const);
  };
  const refuse = actionButton(t("permission.mails.deny"), answerAll(false), { look: "btn-edged" });
  card.append(
    isRepeated
      ? // A press out of habit sends nothing twice.
        actionRow(
          refuse,
          actionButton(t("permission.mails.repeat", { count }), answerAll(true), { look: "btn-grave" }),
        )
      : actionRow(
          actionButton(t("permission.mails.approve", { count }), answerAll(true), { look: "btn-main" }),
          refuse,
        ),
  );
  openCardLater(card);
  return card;
}

/** Takes one mail out, and the card then asks about the rest. */
function refusingButton(sessionId: string, mail: PermissionRequest): HTMLElement {
  const label = t("permission.mails.denyOne", { to: namesOf([mail]) });
  const button = el("button", "icon-btn assistant-action-btn assistant-prompt-deny-one", {
    ...{ type: "button", title: label, "aria-label": label },
  });
  button.append(icon(cross));
  answerOnPress(button, () => client.respondPermission(sessionId, mail.requestId, false));
  return button;
}

const fileNameOf = (path: string) => tellNames([lastName(showHiddenSigns(path))]);

/** For the own card of a mail, which files of it go to some of the `mails` beside it, too. */
export const tellSharedFiles = (mails: readonly PermissionRequest[], mail: PermissionRequest): string[] =>
  filesOfSeveral(mails)
    .filter((file) => file.mails.includes(mail))
    .map(({ path, mails: all }) =>
      t("permission.mails.sameFileAlso", {
        name: fileNameOf(path),
        to: namesOf(all.filter((other) => other !== mail)),
      }),
    );

/**
 * To whom two letters of one mailing go, one perhaps in place of somebody else. Many have a copy of each mail sent to their own office, so
 * copies tell nothing.
 */
function addressesOfSeveral(mails: readonly PermissionRequest[]): string[] {
  const all = mails.flatMap(({ input }) => {
    const to = mailRecipients({ to: input?.to }).toLowerCase();
    const subject = textOf(input?.subject);
    return distinct(to.match(/[^\s<>,;:"]+@[^\s<>,;:"]+/g) ?? []).map((address) => ({ address, subject }));
  });
  const repeated = all.filter((one, index) =>
    all
      .slice(0, index)
      .some((other) => other.address === one.address && areSubjectsAlike(other.subject, one.subject)),
  );
  return distinct(repeated.map(({ address }) => showHiddenSigns(address)));
}

/** Each client's bill may be called the same, so what several files are called is told with their folders. */
function namesOfFiles(mails: readonly PermissionRequest[], workspace: string) {
  const nameOf = ({ path, filename }: LooseRecord) => textOf(filename) || lastName(textOf(path));
  const all = mails.flatMap(({ input }) => recordsOf(input?.attachments));
  return (file: LooseRecord): string[] => {
    const isAmbiguous = all.some((other) => other.path !== file.path && nameOf(other) === nameOf(file));
    const folder = isAmbiguous && !file.ownName ? folderOf(textOf(file.path), workspace) : "";
    return [nameOf(file), folder].filter(Boolean).map(showHiddenSigns);
  };
}

/** With the beginning of `own`, what its words alone say: nobody finds two swapped sums by reading twelve mails. */
function mailInShort(input: LooseRecord = {}, namesOfFile: ReturnType<typeof namesOfFiles>, own = ""): Line {
  const { bcc, ...seen } = input;
  const hidden = mailRecipients({ bcc });
  const facts = [
    mailRecipients(seen),
    hidden && `${t("permission.field.bcc")}: ${hidden}`,
    withoutOrderSigns(textOf(input.subject)),
  ]
    .filter(Boolean)
    .map((fact) => besideLabel(showHiddenSigns(fact)));
  const files = recordsOf(input.attachments)
    .flatMap(namesOfFile)
    .map((fileName) => el("bdi", "", { fileName }));
  const words = own ? [besideLabel(showHiddenSigns(shorten(own, MOST_OF_EACH)))] : [];
  return [...facts, ...files, ...words].flatMap((fact, index) => (index > 0 ? [" · ", fact] : [fact]));
}

function subjectOf(request: PermissionRequest): Subject {
  const { toolName, input, webWrite, keptSkill, decisionReason, mailAnswered } = request;
  const whole = (shown: readonly Block[]) => ({ shown, folded: [] });
  if (keptSkill) return whole(keptSkill.description ? [[{ text: keptSkill.description }]] : []);
  if (webWrite) return whole(webWriteSubject(webWrite));
  // Its reason says all, but for whose mail it is.
  if (decisionReason === "tells_tasks" || decisionReason === "tells_mail")
    return whole(mailAnswered ? [[{ text: showHiddenSigns(toldOf(mailAnswered)) }]] : []);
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

function stake(text: string, isGrave: boolean): HTMLElement {
  const line = note(text);
  line.className = `assistant-prompt-stake${isGrave ? " is-grave" : ""}`;
  return line;
}

/** It runs as the page does: some sentences are made of names alone, and would tell no direction. */
const note = (text: string): HTMLElement => el("p", "assistant-prompt-note", { textContent: text });
