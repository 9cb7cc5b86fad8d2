import type { MisplacedFile, UserQuestion } from "../../../shared/records/index.ts";
import { UNSEEN_KINDS, wordsOfMail } from "../../../shared/turn/index.ts";
import { findUnseen } from "../../documents/index.ts";
import { tellChangedCard } from "../../engine-text/index.ts";
import { describePushCard } from "../../workspace/index.ts";
import { SENDING_TOOLS, SHELL_TOOLS, SHOWS_SECRETS } from "../policy/index.ts";
import type { PermissionReply } from "../server/index.ts";
import { toldInWords } from "./added-messages.ts";
import { attachedFiles, haveFilesChanged, stampSentFiles } from "./file-stamps.ts";
import { mayHold } from "./mail-looks.ts";
import { isCardOutdated, renewCard, watchSources } from "./mail-sources.ts";
import type { RunningTurn } from "./running-turn.ts";
import type { PendingPermission, PermissionDecision, PermissionSubject, QuestionResponse } from "./types.ts";
import { largeFilesChangedBy, USER_DISAGREES, USER_KEEPS_LARGE } from "./unkept-files.ts";
import {
  allowedReach,
  answerForTurn,
  automaticAnswer,
  changedCardOf,
  commitsPushed,
  decideForTurn,
  deliver,
  factsForCard,
  folderOpened,
  judge,
  markOf,
  toldOfPush,
} from "./user-requests.ts";

/** What the user has saved while the card was open goes before what they have allowed. */
const CHANGED_SINCE: PermissionDecision = {
  allow: false,
  message: "The file has changed since. Read it again, then repeat the change.",
};

/**
 * The engine's own words speak of "this specific tool call", and a model then took another way to the same end. A command may
 * do more than what stood on the card, so that is named.
 */
const userRefuses = (reason: string): string =>
  reason
    ? `The user was asked about this call because of "${reason.replaceAll("_", " ")}", and does not want that, so do not do it in another way either. ` +
      "None of the call has run. What else it was to do, and the user has asked for, you may still do on its own. For the rest, go on without it, or ask them what they want instead."
    : "The user does not want what this call does, so do not do it in another way either. Go on without it, or ask them what they want instead.";

/** Or the model asks for what the user has written already. */
const HAS_WRITTEN =
  "They have written something that you get once this turn has ended, and that may say what they want instead: ask them nothing now, and end your turn when the rest is done.";

const FAULTS: Readonly<Record<MisplacedFile["fault"], string>> = {
  forOthers: "seems to hold something that its recipients should not see, or to be meant for others",
  contradicts: "seems to contradict the mail's words, as in a sum, a date or a name",
  inconsistent: "seems to contradict itself, as in a sum, a date or a name that stands there twice",
  signed: "seems to be meant to be anonymous, but tells in its properties, comments or changes who made it",
  otherState: "seems to be the wrong one of two files with this name",
  differ: "two of its files seem to contradict each other, as in a sum, a date or a name",
  missing: "a file that should be attached seems to be missing",
  leftOut: "one of its recipients seems to be somebody whom the user wanted to leave out",
  unwanted:
    "its words, what they quote or its files seem to tell what the user wanted kept from its recipients",
  notForThem:
    "it seems to show its recipients what they should not read, perhaps further down in an older email that it quotes or passes on",
  confided: "it seems to tell its recipients what somebody has asked the user in an email to keep from them",
  misread: "it seems to contradict an email that was read before, as in a sum, a date or a name",
  private: "it seems to tell something that the user keeps private, perhaps by what it quotes",
  namesake: "one of its recipients seems to be the wrong person, perhaps of a like name",
  unnamed: "is an address that the user has not given, and that none of their emails has",
  strangers: "several of its recipients, who would see each other's addresses, seem not to know each other",
  unwilling: "seems not to be meant to get it, by what the user's own list says there",
  againstRule: "its words or its recipients seem to break a rule that the user has asked to remember",
  weekday: "names another weekday than that date has",
  endsEarly: "ends before it begins, by the calendar file",
  unchecked: "nobody could check whether its files are the right ones",
  uncheckedList: "could not be compared with the mail",
  uncheckedPart: "is so long that nobody has checked all of it",
  uncheckedWords: "nobody could check what it says and to whom it goes",
};

const HOW_TO_UNSIGN =
  "Tovix's replace_text.cjs with `--unsigned` makes a copy of an Office file, a photo or a video without its makers' names, the places where photos were taken and what was cropped away, and edit_pdf.cjs with `unsigned` one of a PDF.";

/** What it takes out, of all that nobody sees. */
const TAKEN_OUT = (["FILE_PLACE", "FILE_PHOTO_PLACES", "FILE_CROPPED", "FILE_PEOPLE_WITHIN"] as const).map(
  (code) => UNSEEN_KINDS[code],
);

/** The card said so to the user, who may have refused for that, or ask about it. */
async function tellDoubtsAboutMail({ subject, facts }: PendingPermission): Promise<string> {
  const { misplaced = [], outdated = [], blackened = [], mailFrom = "", mailAnswered, mistypedTo } = facts;
  const answersOthers = mailAnswered?.isOthers && !mistypedTo;
  const told = [
    ...blackened.map(({ name, copy }) =>
      copy
        ? `what was taken out of ${JSON.stringify(copy)} may still be readable in ${JSON.stringify(name)}`
        : `${JSON.stringify(name)} was blackened on a scan, where something may still be readable`,
    ),
    ...outdated.map(
      ({ name, source }) =>
        `${JSON.stringify(name)} was made before ${JSON.stringify(source)} was last changed`,
    ),
    ...misplaced.map(({ fault, name, folder, why }) => {
      const seems = name ? `${JSON.stringify(name)} ${FAULTS[fault]}` : FAULTS[fault];
      const told = why ? `${seems} (${JSON.stringify(why)})` : seems;
      return folder ? `${told}, and the other lies in ${JSON.stringify(folder)}` : told;
    }),
    ...(answersOthers ? ["none of the recipients appears in the email that this one answers"] : []),
  ];
  const warned =
    told.length > 0
      ? `The user was warned, which may be the reason: ${told.join("; ")}. If you can put that right without them, do, and send it again: that mail gets a card of its own.`
      : "";
  const unseen = await tellWhatIsUnseen(subject.input, mailFrom);
  const isTakenOut =
    misplaced.some(({ fault }) => fault === "signed") || TAKEN_OUT.some((kind) => unseen.includes(kind));
  return [warned, unseen, isTakenOut ? HOW_TO_UNSIGN : ""].filter(Boolean).join(" ");
}

async function tellWhatIsUnseen(mail: PermissionSubject["input"], from: string): Promise<string> {
  const found = await findUnseen(attachedFiles(mail), wordsOfMail(mail, from));
  const told = found.map(({ name, unseen }) => {
    const kinds = unseen.map(({ code, params: { entries } }) =>
      entries ? `${UNSEEN_KINDS[code]} (${entries})` : UNSEEN_KINDS[code],
    );
    return `${JSON.stringify(name)} has ${kinds.join(", ")}`;
  });
  return told.length > 0
    ? `The files hold what the user may not have thought of, which may be the reason: ${told.join("; ")}. Offer the user a copy without that, or one that is right, if they mean that.`
    : "";
}

/** Both answers look the same to the model, which would have a task of the night rely on this one. */
const allowedOnce = (folders: readonly string[]): string =>
  `[The user has allowed changes in ${folders.join(", ")} to this command only. A later one asks again, and a scheduled task is refused there until the user allows the folder for the whole conversation.]`;

/** Passes the user's answer on. False when the request no longer waits for one. */
export function respondPermission(run: RunningTurn, requestId: string, given: PermissionDecision): boolean {
  const pending = run.turn.pendingPermissions.get(requestId);
  if (!pending) return false;
  if (given.allow && (run.turn.added.isUnderWay || isCardOutdated(run, pending))) {
    void lookAgain(run, requestId, given);
    return true;
  }
  const looking = given.allow && run.turn.misplacedLooks.get(requestId);
  if (looking) {
    run.turn.allowedMails.add(pending);
    void allowAfterLook(run, requestId, looking, given);
    return true;
  }
  const decision = given.allow && haveFilesChanged(pending.files) ? CHANGED_SINCE : given;
  const { words } = given;
  if (!given.allow && words) {
    const changedCard = changedCardOf(run);
    const news = changedCard ? tellChangedCard(changedCard) : "";
    const answered = [...run.turn.pendingPermissions].filter(([, one]) => !run.turn.allowedMails.has(one));
    run.turn.added.noteAnswer(
      words,
      answered.map(([, { sessionID }]) => sessionID),
    );
    for (const [id, waiting] of answered) {
      const { publishes = [], publishesUnclear = [] } = waiting.facts;
      const ofPush = describePushCard(run.engine.cwd ?? "", publishes, publishesUnclear);
      const message = [toldInWords(words), ofPush, news].filter(Boolean).join(" ");
      const isMail = SENDING_TOOLS.includes(waiting.subject.toolName);
      const tellAfter = () => tellDoubtsAboutMail(waiting);
      withdraw(run, id, waiting, { reply: "reject", message, ...(isMail && { tellAfter }) });
    }
    return true;
  }
  const { subject } = pending;
  const { always, withoutVersion, decisionReason = "" } = pending.facts;
  const isCommand = SHELL_TOOLS.includes(subject.toolName.toLowerCase());
  const isLarge = withoutVersion && largeFilesChangedBy(run, subject).length > 0;
  if (withoutVersion && decision.allow) run.turn.mayLoseFiles = true;
  const refusal = isLarge
    ? USER_KEEPS_LARGE
    : withoutVersion
      ? USER_DISAGREES
      : userRefuses(isCommand ? decisionReason : "");
  const told = given.hasWritten ? `${refusal} ${HAS_WRITTEN}` : refusal;
  // A result without its secrets says so itself.
  const message = decision.message || (!decision.allow && subject.toolName !== SHOWS_SECRETS && told);
  const isMail = SENDING_TOOLS.includes(subject.toolName);
  const isRefusedMail = isMail && !decision.allow;
  if (decision.allow && isMail)
    run.collaborators.approveSending?.(subject.input, pending.shownAt, {
      sessionId: run.sessionId,
      turnId: run.turn.payload.turnId ?? "",
      ...(subject.tellsPrivate && { tellsPrivate: true }),
    });
  if (decision.allow) for (const file of toldOfPush(run, markOf(subject))) run.turn.agreedToSend.add(file);
  const isForOnce = isCommand && decision.allow && !decision.remember && always?.kind === "folder";
  settleRequest(run, requestId, pending, {
    reply: decision.allow ? "once" : "reject",
    ...(isForOnce && { tellAfter: async () => allowedOnce(always.names) }),
    ...(isRefusedMail && { tellAfter: () => tellDoubtsAboutMail(pending) }),
    ...(message && { message }),
    ...(decision.allow && allowedReach(run, judge(run, subject))),
  });
  // Whoever lets a page be opened has agreed to its host: the addresses there are too many to be asked one by one.
  const isGranted = decision.allow && always && (decision.remember || always.kind === "site");
  if (isGranted) run.grants.remember(always);
  // A diary has a new page each day, and a scheduled task can ask nobody.
  const folder = decision.allow && folderOpened(run, subject);
  if (folder) run.grants.remember({ kind: "private", names: [folder] });
  if (isGranted || run.turn.mayLoseFiles) settleWhatIsGranted(run);
  return true;
}

/** What the user writes while a mail's files are looked at is mostly about something else, but may be "Wait!". */
async function allowAfterLook(
  run: RunningTurn,
  requestId: string,
  looking: Promise<void>,
  given: PermissionDecision,
): Promise<void> {
  const { pendingPermissions, added } = run.turn;
  const pending = pendingPermissions.get(requestId);
  // Shown again meanwhile, it has something new to say.
  const isAllowed = () => pendingPermissions.get(requestId) === pending;
  const wordsBefore = added.words.length;
  await looking;
  await added.arrived();
  if (!pending || !isAllowed()) return;
  const words = added.words.slice(wordsBefore).join("\n\n");
  const isHeld = words !== "" && (await mayHold(run, pending.subject, words));
  if (!isAllowed()) return;
  if (isHeld) withdraw(run, requestId, pending, { reply: "reject", message: toldInWords(words) });
  else respondPermission(run, requestId, given);
}

/**
 * Whoever has just added a file takes what is on the card for changed, while the file is still being read. Comes after the page
 * was told that its answer has arrived, and has put the card away.
 */
async function lookAgain(run: RunningTurn, requestId: string, given: PermissionDecision): Promise<void> {
  const { added, pendingPermissions } = run.turn;
  const wasAdding = added.isUnderWay;
  await added.arrived();
  const pending = pendingPermissions.get(requestId);
  if (!pending || (await renewCard(run, requestId))) return;
  if (wasAdding) run.ingest([pending.request]);
  // Somebody has changed a file, which is nothing to this mail.
  else respondPermission(run, requestId, given);
}

/** The user would agree to calls that know nothing of what they have added to the turn. */
export function withdrawOutdatedCards(run: RunningTurn): void {
  for (const [requestId, pending] of [...run.turn.pendingPermissions]) {
    if (run.turn.allowedMails.has(pending)) continue;
    const refusal = run.turn.added.refusalOf(pending.subject, pending.sessionID);
    if (refusal) withdraw(run, requestId, pending, refusal);
  }
}

/** For what the user has written. They may have meant a yes, and wonder why the card comes back. */
function withdraw(run: RunningTurn, requestId: string, pending: PendingPermission, answer: PermissionReply) {
  const mark = markOf(pending.subject);
  const stamps = stampSentFiles(pending.subject, run.engine.cwd ?? "");
  run.turn.answeredInWords.set(mark, { stamps, commits: commitsPushed(run, mark) });
  settleRequest(run, requestId, pending, answer);
}

/** The cards beside the one that was answered "always" may ask for the same. */
function settleWhatIsGranted(run: RunningTurn): void {
  for (const [requestId, pending] of [...run.turn.pendingPermissions]) {
    const judgement = decideForTurn(run, pending.subject);
    if (judgement.verdict === "allow" && !haveFilesChanged(pending.files))
      settleRequest(run, requestId, pending, automaticAnswer(run, judgement));
  }
}

function settleRequest(
  run: RunningTurn,
  requestId: string,
  pending: PendingPermission,
  answer: PermissionReply,
): void {
  const { turn } = run;
  turn.pendingPermissions.delete(requestId);
  watchSources(run);
  if (run.engine.view)
    void answerForTurn(run, pending, answer).then((arrived) => {
      if (arrived || !turn.open) return;
      // Meanwhile it may have turned out that no version holds the files.
      const facts = factsForCard(run, pending.subject);
      const request = { ...pending.request, payload: { ...pending.request.payload, ...facts } };
      turn.pendingPermissions.set(requestId, { ...pending, request, facts });
      run.ingest([request]);
    });
  const { callId } = pending.request.payload;
  const payload = { requestId, cancelled: false, ...(callId && { callId }) };
  run.ingest([{ type: "permission.resolved", source: "opencode", payload }]);
  run.noteProgress();
}

export function respondUserQuestion(
  run: RunningTurn,
  requestId: string,
  response: QuestionResponse,
): boolean {
  const { turn } = run;
  const pending = turn.pendingQuestions.get(requestId);
  if (!pending) return false;
  turn.pendingQuestions.delete(requestId);
  const view = run.engine.view;
  if (view) {
    const answers = toOpencodeAnswers(response, pending.questions);
    void deliver("question reply failed: %s", () => view.respondQuestion(pending.rawRequestId, answers)).then(
      (arrived) => {
        if (arrived || !turn.open) return;
        turn.pendingQuestions.set(requestId, pending);
        run.ingest([pending.request]);
      },
    );
  }
  run.ingest([{ type: "user_question.resolved", source: "opencode", payload: { requestId } }]);
  run.noteProgress();
  return true;
}

/** One list of answers for each question. Free text answers whatever was left open. */
export function toOpencodeAnswers(
  { answers, response }: QuestionResponse,
  questions: readonly UserQuestion[],
): string[][] {
  return questions.map((question, index) => {
    const answer = answerTo(answers, question, index) ?? (response || undefined);
    if (Array.isArray(answer)) return answer.map(String);
    return answer === undefined || answer === "" ? [] : [String(answer)];
  });
}

function answerTo(answers: QuestionResponse["answers"], question: UserQuestion, index: number): unknown {
  if (!answers) return undefined;
  const given = new Map<string, unknown>(Object.entries(answers));
  const names = Array.isArray(answers) ? [index] : [question.header, question.question, index];
  return names.map((name) => given.get(String(name)) ?? undefined).find((answer) => answer !== undefined);
}
