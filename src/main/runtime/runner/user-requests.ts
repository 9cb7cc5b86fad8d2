import { existsSync } from "node:fs";
import path from "node:path";
import { isUrl } from "../../../shared/addresses/index.ts";
import { NOBODY_ANSWERS_NOW } from "../../../shared/conversation/index.ts";
import {
  ASKS_ONLY_ON_THEIR_WORD,
  FILE_DOUBTFUL,
  isPathIn,
  NOBODY_AGREES_NOW,
  RULED_OUT,
  USER_NOT_ASKED,
} from "../../../shared/engine-plugins/index.ts";
import type { GrantScope, OutdatedFile } from "../../../shared/records/index.ts";
import { mailRecipients, writtenPaths } from "../../../shared/turn/index.ts";
import { distinct, fieldsOf, listOf, shorten, textOf } from "../../../shared/values/index.ts";
import type { FormLook } from "../../../shared/web-systems/index.ts";
import { isFolderOrInside, realPathOf } from "../../base/index.ts";
import { longTaskDbPath, readLearnedSystems } from "../../config/index.ts";
import { findClosedByTovix, findPrivatePlaces, usersAmong } from "../../files/index.ts";
import { findJobsAtWork } from "../../process-jobs/index.ts";
import { canConfine, engineTempFolder, outermost } from "../confinement/index.ts";
import type { HostEffectOf, RuntimeDraft, RuntimeDraftOf } from "../events/index.ts";
import {
  assessGrounding,
  countRemovedOutside,
  decidePermission,
  deletedOnServers,
  describeLearnedWrite,
  describeSkill,
  grantScopeOf,
  type Judgement,
  judgeRequest,
  LISTS_PRIVATE,
  permissionInput,
  placesAskedAbout,
  placesAtRiskOutside,
  privatePlacesOpened,
  processesEndedBy,
  READS_PRIVATE,
  risksIn,
  SENDING_TOOLS,
  SHELL_TOOLS,
  SHOWS_SECRETS,
} from "../policy/index.ts";
import type { PermissionReply } from "../server/index.ts";
import type { EngineSessionView } from "../view/index.ts";
import { failureText, log } from "./background.ts";
import { changedFilesOf, stampFiles } from "./file-stamps.ts";
import { tellWrongDates } from "./mail-dates.ts";
import {
  doubtsAboutRecipients,
  findOtherMatters,
  lookAtContents,
  lookForMisplaced,
  mailFactsOf,
  privateMailOf,
  readMailNamed,
} from "./mail-looks.ts";
import { renewCard, sourcesOfMail, tellSources, watchSources } from "./mail-sources.ts";
import { lookAtPush, lookForPasswords, lostByAuthor } from "./pushed-work.ts";
import type { RunningTurn } from "./running-turn.ts";
import { tellChangedAfterMail, tellTurnedPictures, tellUnseenPages } from "./sent-documents.ts";
import type { CardFacts, EngineRequest, PermissionSubject } from "./types.ts";
import { refusalAfter } from "./unjudged.ts";
import {
  awaitVersion,
  careFor,
  copyEndangered,
  largeFilesChangedBy,
  NOBODY_AGREES,
  NOBODY_AGREES_TO_LARGE,
  protectedPlaces,
  toldAfter,
  unversionedScope,
} from "./unkept-files.ts";

/** So much of a job's command stands on a card. */
const SHOWN_LETTERS = 80;

function contextOf(run: RunningTurn) {
  const { assessWorkspaceWrite } = run.collaborators;
  const { grants } = run;
  const openFolders = [...grants.namesOf("folder"), ...engineTempFolder()];
  return {
    cwd: run.engine.cwd ?? "",
    privatePlaces: () =>
      usersAmong(findPrivatePlaces(run.engine.cwd ?? "", run.sessionId).places).filter(existsSync),
    canConfine: canConfine(),
    openHosts: grants.namesOf("site"),
    learnedHosts: () =>
      readLearnedSystems(run.engine.spawnOptions?.activeSkillIds ?? []).flatMap(({ baseUrl }) =>
        isUrl(baseUrl) ? new URL(baseUrl).host : [],
      ),
    actionHosts: grants.namesOf("actions"),
    openFolders,
    readablePaths: [
      ...(run.engine.spawnOptions?.readableFolders ?? []),
      ...grants.givenPaths,
      ...grants.namesOf("reading"),
      ...openFolders,
    ],
    attachedPaths: grants.attachedPaths,
    showsSecrets: grants.namesOf("secrets").length > 0,
    skillInbox: run.engine.spawnOptions?.skillInbox,
    taskContract: run.turn.activeTaskContract,
    userRequest: run.turn.userRequest,
    ...(assessWorkspaceWrite && { assessWorkspaceWrite }),
  };
}

const modeOf = (run: RunningTurn) => run.engine.spawnOptions?.permissionMode ?? "ask";

export const judge = (run: RunningTurn, { toolName, input }: PermissionSubject, nonInteractive = false) =>
  judgeRequest(modeOf(run), toolName, input, { ...contextOf(run), nonInteractive });

/** A code for the card: what is at stake, or why a write is asked about that the mode would let through elsewhere. */
function reasonToAsk(run: RunningTurn, subject: PermissionSubject): string {
  const { reason } = judge(run, subject);
  if (reason || modeOf(run) === "full") return reason ?? "";
  const grounding = assessGrounding(subject.toolName, subject.input, contextOf(run));
  return grounding?.verdict === "ask" ? (grounding.reason ?? "") : "";
}

/** How far a command reaches once the user has allowed it. Without one it runs as it would outside. */
export function allowedReach({ engine, grants }: RunningTurn, { reach, openFolders = [] }: Judgement) {
  const isElsewhere = (folder: string) => !isFolderOrInside(engine.cwd ?? "", folder);
  return reach
    ? { reach, openFolders: outermost([...grants.namesOf("folder").filter(isElsewhere), ...openFolders]) }
    : {};
}

/** An earlier "always" answers for the user, but never for what no mode runs unasked. */
function alwaysScopeOf(run: RunningTurn, subject: PermissionSubject): GrantScope | undefined {
  const { toolName, input } = subject;
  if (decidePermission("full", toolName, input, contextOf(run)) !== "allow") return undefined;
  return grantScopeOf(toolName, input, judge(run, subject), contextOf(run));
}

/** A mail that its tool refuses. It says why, and the user would agree to it in vain. */
const cannotBeSent = (run: RunningTurn, subject: PermissionSubject): boolean =>
  SENDING_TOOLS.includes(subject.toolName) &&
  mailRecipients(subject.input) !== "" &&
  run.collaborators.mailFactsOf !== undefined &&
  mailFactsOf(run, subject) === undefined;

/** The same for a call that the model makes once more. */
export const markOf = ({ toolName, input }: PermissionSubject): string =>
  JSON.stringify([toolName, ...Object.entries(input).sort()]);

/** What a call would push, as far as that is known. */
export const commitsPushed = ({ turn }: RunningTurn, mark: string): string =>
  turn.workPushed.get(mark)?.commits.join() ?? "";

/** The same words may come with another letter or push other commits, which is what the user has asked for. */
function askedAgain(run: RunningTurn, subject: PermissionSubject): CardFacts {
  const mark = markOf(subject);
  const { stamps, commits } = run.turn.answeredInWords.get(mark) ?? {};
  if (!stamps || commits !== commitsPushed(run, mark)) return {};
  const filesRenewed = changedFilesOf(stamps).map((file) => path.basename(file));
  return { isAskedAgain: true, ...(filesRenewed.length > 0 && { filesRenewed }) };
}

function placesOpened({ engine }: RunningTurn, { toolName, input }: PermissionSubject): string[] {
  const cwd = engine.cwd ?? "";
  if (![READS_PRIVATE, LISTS_PRIVATE].includes(toolName))
    return privatePlacesOpened(writtenPaths(input), input, cwd) ?? [];
  const paths = listOf(input.paths ?? [input.filePath]).map(textOf);
  return paths.map((place) => path.relative(cwd, place) || path.basename(place));
}

/**
 * The private folder into which the user lets the conversation look. Undefined for an open one: of the private files there, they may mean only
 * some.
 */
export function folderOpened(
  { engine, sessionId }: RunningTurn,
  { toolName, input }: PermissionSubject,
): string | undefined {
  if (toolName !== LISTS_PRIVATE) return undefined;
  const folder = realPathOf(textOf(input.filePath));
  const { places } = findPrivatePlaces(engine.cwd ?? "", sessionId);
  return places.some((place) => isPathIn(place, folder)) ? folder : undefined;
}

/** The commands of the background jobs that a command ends, where it does nothing else. */
function jobsEndedBy({ engine }: RunningTurn, { input }: PermissionSubject): string[] {
  const ended = processesEndedBy(input, engine.cwd ?? "");
  if (ended.length === 0) return [];
  const jobs = findJobsAtWork(longTaskDbPath());
  const commands = ended.map((one) => jobs.find(({ pid }) => pid === one)?.command ?? "");
  return commands.every(Boolean) ? commands.map((command) => shorten(command, SHOWN_LETTERS)) : [];
}

/** The user may have changed it since, which neither the turn's role nor its call knows. */
export function changedCardOf({ collaborators, turn }: RunningTurn): string | undefined {
  const { characterContext, trace } = turn.payload;
  const revisionId = characterContext ? textOf(fieldsOf(trace?.characterContext).revisionId) : "";
  return revisionId ? collaborators.changedCardOf?.(revisionId) : undefined;
}

/** What the host adds to the card of a request, the turn's own or a sub-agent's. */
export function factsForCard(run: RunningTurn, subject: PermissionSubject): CardFacts {
  const isCommand = SHELL_TOOLS.includes(subject.toolName.toLowerCase());
  const reason = reasonToAsk(run, subject);
  const endsJobs = isCommand && reason === "wants_more_reach" ? jobsEndedBy(run, subject) : [];
  const decisionReason = endsJobs.length > 0 ? "ends_jobs" : reason;
  const judgement = judgeWithGrants(run, subject);
  const withoutVersion = careFor(run, subject, judgement) === "asks";
  const changed = largeFilesChangedBy(run, subject);
  // Where a command names none, there are too many to protect each of them.
  const largeFiles = withoutVersion ? (changed.length > 0 ? changed : run.turn.largeFiles) : [];
  const isAskedForThat = withoutVersion && judgement.verdict === "allow";
  const always = isAskedForThat ? unversionedScope(run) : alwaysScopeOf(run, subject);
  const asked = judge(run, subject);
  const places = isCommand ? placesAskedAbout(subject.input, asked, contextOf(run)) : null;
  const runsFree = isCommand && !places && asked.reach !== "confined";
  const atRiskOutside = runsFree ? placesAtRiskOutside(subject.input, run.engine.cwd ?? "") : [];
  const removedOutside = isCommand ? countRemovedOutside(subject.input, contextOf(run)) : null;
  const deletesOnServers = isCommand ? deletedOnServers(subject.input, run.engine.cwd ?? "") : [];
  const risks = isCommand && decisionReason ? risksIn(subject.input, contextOf(run)) : [];
  // Who is told that a whole folder goes needs no word on its files.
  const told = decisionReason.includes("wipe") ? ["deletes"] : [decisionReason];
  const alsoDoes = distinct([...(removedOutside !== null ? ["deletes"] : []), ...risks]).filter(
    (risk) => !told.includes(risk),
  );
  const lostOnServers = isCommand ? lostByAuthor(subject.input, run.engine.cwd ?? "") : [];
  const opensPrivate = ["opens_private", "lists_private", "ends_private"].includes(decisionReason);
  const opened = opensPrivate ? placesOpened(run, subject) : [];
  const closedByTovix = findClosedByTovix(run.engine.cwd ?? "", opened);
  const {
    neverSeen: _seen,
    strayEntries: _strays,
    introducesStrangers: _strangers,
    mailsBefore = [],
    ...mailFacts
  } = mailFactsOf(run, subject) ?? {};
  const earlierMails = mailsBefore.flatMap((mail) => {
    if (!subject.otherMatters?.includes(mail.at)) return mail;
    return mail.isSame ? { ...mail, mayGoAgain: true } : [];
  });
  const changedCard = decisionReason === "acts_in_users_name" ? changedCardOf(run) : undefined;
  const {
    own = [],
    unclear = [],
    secret = [],
    unfinished = [],
    conflicts = [],
  } = run.turn.workPushed.get(markOf(subject)) ?? {};
  const publishes = own.filter((file) => !unclear.includes(file));
  return {
    decisionReason,
    ...(endsJobs.length > 0 && { endsJobs }),
    ...askedAgain(run, subject),
    ...places,
    ...(removedOutside !== null && { removedOutside }),
    ...(atRiskOutside.length > 0 && { atRiskOutside }),
    ...(alsoDoes.length > 0 && { alsoDoes }),
    ...(deletesOnServers.length > 0 && { deletesOnServers }),
    ...(lostOnServers.length > 0 && { lostOnServers }),
    ...(opened.length > 0 && { opened }),
    ...(closedByTovix.length > 0 && { closedByTovix }),
    ...(withoutVersion && { withoutVersion }),
    ...(publishes.length > 0 && { publishes }),
    ...(unclear.length > 0 && { publishesUnclear: [...unclear] }),
    ...(secret.length > 0 && { publishesSecret: [...secret] }),
    ...(unfinished.length > 0 && { publishesUnfinished: [...unfinished] }),
    ...(conflicts.length > 0 && { publishesConflicts: [...conflicts] }),
    ...(largeFiles.length > 0 && { largeFiles: largeFiles.map((file) => path.basename(file)) }),
    ...describeLearnedWrite(subject.toolName, subject.input, subject.changes),
    ...mailFacts,
    ...privateMailOf(run, subject),
    ...(earlierMails.length > 0 && { mailsBefore: earlierMails }),
    ...(changedCard && { changedCard }),
    ...(subject.changedSources?.length && { changedSources: subject.changedSources }),
    ...(subject.mistypedTo && { mistypedTo: subject.mistypedTo }),
    ...(subject.readFromPicture && { readFromPicture: subject.readFromPicture }),
    ...(subject.blackened?.length && { blackened: subject.blackened }),
    ...(subject.outdated?.length && { outdated: subject.outdated }),
    ...(subject.toldPrivate && { toldPrivate: subject.toldPrivate }),
    ...(subject.knownMarks?.length && { knownMarks: subject.knownMarks }),
    ...(decisionReason === "keeps_skill"
      ? { keptSkill: describeSkill(subject.input) }
      : always && { always }),
  };
}

/**
 * The host's verdict on a permission request of the turn or of one of its sub-agents. Whether what it changes can be taken back
 * is looked at as it is answered.
 */
export function judgeForTurn(run: RunningTurn, subject: PermissionSubject): Judgement {
  const judgement = judgeWithGrants(run, subject);
  if (judgement.verdict !== "ask") return judgement;
  const final = judge(run, subject, run.turn.nonInteractiveTurn);
  return final.verdict === "ask" && cannotBeSent(run, subject) ? { verdict: "allow" } : final;
}

/** The same after that look. */
export function decideForTurn(run: RunningTurn, subject: PermissionSubject): Judgement {
  const judgement = judgeForTurn(run, subject);
  if (judgement.verdict !== "allow" || careFor(run, subject, judgement) !== "asks") return judgement;
  return run.turn.nonInteractiveTurn
    ? {
        verdict: "deny",
        message: largeFilesChangedBy(run, subject).length ? NOBODY_AGREES_TO_LARGE : NOBODY_AGREES,
      }
    : { ...judgement, verdict: "ask" };
}

function judgeWithGrants(run: RunningTurn, subject: PermissionSubject): Judgement {
  const judgement = judge(run, subject);
  if (judgement.verdict !== "ask" || modeOf(run) === "plan") return judgement;
  const always = alwaysScopeOf(run, subject);
  return always && run.grants.covers(always) ? { ...judgement, verdict: "allow" } : judgement;
}

const PLAN_MODE_REFUSAL =
  "Plan mode is on: no command runs and no file is changed. Go on with the tools that read and search the " +
  "workspace, and tell the user what you would do.";
const UNATTENDED_REFUSAL = `This needs the user's confirmation, and ${NOBODY_AGREES_NOW}. Go on without it, and say what was left out.`;

/** An answer that the host gives by itself. A refusal says why, or the model would try one way after another. */
export function automaticAnswer(run: RunningTurn, judgement: Judgement): PermissionReply {
  if (judgement.verdict === "allow") return { reply: "once", ...allowedReach(run, judgement) };
  const message = modeOf(run) === "plan" ? PLAN_MODE_REFUSAL : UNATTENDED_REFUSAL;
  return { reply: "reject", message: `${RULED_OUT} ${judgement.message ?? message}` };
}

export function takePermissionRequest(run: RunningTurn, effect: HostEffectOf<"permission">): void {
  const callInput = run.turn.activeTools.get(effect.callId)?.input;
  const subject = {
    callId: effect.callId,
    toolName: effect.toolName,
    input: permissionInput(effect, callInput),
  };
  const reading = readMailNamed(run, subject);
  if (reading) void reading.finally(() => decideRequest(run, effect, subject));
  else decideRequest(run, effect, subject);
}

function decideRequest(
  run: RunningTurn,
  effect: HostEffectOf<"permission">,
  subject: PermissionSubject,
): void {
  const view = run.engine.view;
  const request = { rawRequestId: effect.requestId, subject };
  const refuse = (error: unknown) =>
    void answerForTurn(run, request, automaticAnswer(run, refusalAfter(error)));
  try {
    const judgement = judgeForTurn(run, subject);
    if (judgement.verdict === "ask" || !view) {
      lookAndAsk(run, effect, subject).catch(refuse);
      return;
    }
    const answered = answerUnasked(run, request, judgement).then((arrived) => {
      // The engine waits for ever, so an answer that got lost becomes the user's to give.
      if (!arrived && run.turn.open) askPermission(run, effect, subject);
    });
    answered.catch(refuse);
  } catch (error) {
    refuse(error);
  }
}

/**
 * Whoever sends a mail has to see whether its address comes from anywhere, and whether its file is the one with the names in it. Null where
 * the call was refused, since its model has to hear of something first.
 */
export async function lookAtMail(
  run: RunningTurn,
  request: EngineRequest,
): Promise<PermissionSubject | null> {
  const { subject } = request;
  const lookedAt = Date.now();
  const [doubts, contents, otherMatters, sources, turned] = await Promise.all([
    doubtsAboutRecipients(run, subject),
    lookAtContents(run, subject),
    findOtherMatters(run, subject),
    sourcesOfMail(run),
    tellTurnedPictures(run, subject),
  ]);
  if (await tellDoubtfulFiles(run, request, contents.outdated, turned)) return null;
  const found = { ...subject, ...doubts, ...contents, otherMatters, ...sources, lookedAt };
  return { ...found, ...(await tellSources(run, found)) };
}

/** Whoever agrees to a change has to see what it replaces, too, which only the system's own page knows. */
async function lookAndAsk(
  run: RunningTurn,
  effect: HostEffectOf<"permission">,
  subject: PermissionSubject,
): Promise<void> {
  const { turn } = run;
  const request = { rawRequestId: effect.requestId, subject };
  if (SENDING_TOOLS.includes(subject.toolName)) {
    const looked = await lookAtMail(run, request);
    if (looked && turn.open) askPermission(run, effect, looked);
    return;
  }
  const looking = run.collaborators.lookAtForm?.(subject.toolName, subject.input);
  if (!looking) {
    askPermission(run, effect, subject);
    return;
  }
  const { changes, refusal }: FormLook = await looking.catch(() => ({ changes: [] }));
  if (!turn.open) return;
  const message = `${USER_NOT_ASKED} ${refusal}`;
  if (refusal && (await answerForTurn(run, request, { reply: "reject", message }))) return;
  if (turn.open) askPermission(run, effect, { ...subject, changes });
}

/** The model can make a file anew before the user has to read a card. False where it knows already, and means this one. */
async function tellDoubtfulFiles(
  run: RunningTurn,
  request: EngineRequest,
  outdated: readonly OutdatedFile[],
  turned: readonly string[],
): Promise<boolean> {
  const { subject } = request;
  const { toldDoubtful, open } = run.turn;
  const told = [
    ...outdated.map(
      ({ name, source }) =>
        `${quoted(name)} was made before ${quoted(source)} was last changed. Make it anew from what that says now, and send the new one.`,
    ),
    ...(mailFactsOf(run, subject)?.strayEntries ?? []),
    ...(await tellWrongDates(subject)),
    ...turned,
    ...(await tellUnseenPages(run, subject)),
  ];
  // The same call may bring another file by now, with another fault.
  const mark = JSON.stringify([markOf(subject), told]);
  if (told.length === 0 || !open || toldDoubtful.has(mark)) return false;
  toldDoubtful.add(mark);
  const message = `${FILE_DOUBTFUL}. ${told.join(" ")} ${IF_MEANT}`;
  return answerForTurn(run, request, { reply: "reject", message });
}

const quoted = (name: string) => JSON.stringify(name);
const IF_MEANT = "If it is meant as it is, make the same call again: the user is then asked.";

/** The files that the card of a push names. */
export function toldOfPush({ turn }: RunningTurn, mark: string): readonly string[] {
  const { own = [], secret = [], unfinished = [], conflicts = [] } = turn.workPushed.get(mark) ?? {};
  return [...own, ...secret, ...unfinished.map(({ file }) => file), ...conflicts];
}

/** What an earlier "always" of the user allows leaves the house as well. */
export async function answerUnasked(
  run: RunningTurn,
  request: EngineRequest,
  judgement: Judgement,
): Promise<boolean> {
  const { areAllRead } = run.turn.added;
  const isAgreedTo =
    judgement.verdict === "allow" && !areAllRead && judge(run, request.subject).verdict === "ask";
  if (isAgreedTo && (await refuseOutdated(run, request))) return true;
  if (judgement.verdict === "allow" && (await refuseMixedPush(run, request))) return true;
  const { nonInteractiveTurn, workPushed, agreedToSend } = run.turn;
  const { subject } = request;
  const mark = markOf(subject);
  // Whoever has allowed such a push before didn't know what of their work this one takes along, or takes from the server.
  const isNews = () =>
    (toldOfPush(run, mark).some((file) => !agreedToSend.has(file)) ||
      lostByAuthor(subject.input, run.engine.cwd ?? "").length > 0) &&
    judge(run, subject).verdict === "ask";
  if (judgement.verdict === "allow" && !nonInteractiveTurn && isNews()) return false;
  workPushed.delete(mark);
  return answerForTurn(run, request, automaticAnswer(run, judgement));
}

/** Refuses a call before the user is asked about it: they would agree to what the model has not meant. Null where nothing can be so. */
export function refuseUnasked(run: RunningTurn, request: EngineRequest): Promise<boolean> | null {
  const outdated = refuseOutdated(run, request);
  const refuseUnmeant = () => refuseOpening(run, request) ?? refuseMixedPush(run, request);
  return outdated
    ? outdated.then(async (isRefused) => isRefused || ((await refuseUnmeant()) ?? false))
    : refuseUnmeant();
}

/**
 * What the user allows for one task must not stay open to all others. Only a model that knows that they want just that makes the
 * call again.
 */
function refuseOpening(run: RunningTurn, request: EngineRequest): Promise<boolean> | null {
  const { subject } = request;
  if (judge(run, subject).reason !== "ends_private") return null;
  const { toldOpening } = run.turn;
  const names = placesOpened(run, subject).filter((name) => !toldOpening.has(name));
  if (names.length === 0) return null;
  for (const name of names) toldOpening.add(name);
  const message =
    `Nothing was written, and the user was not asked yet. This takes ${names.length} of the names off the list, and what they stand ` +
    `for would be open to every conversation from then on. ${ASKS_ONLY_ON_THEIR_WORD} something of it for their task, leave the list as it is and call ` +
    "`read` with the file, or with the folder for its names: that opens it to this conversation alone. Only if they want it " +
    "private no more, or a folder around it renamed, make the same call again: they are then asked.";
  return answerForTurn(run, request, { reply: "reject", message });
}

function refuseMixedPush(run: RunningTurn, request: EngineRequest): Promise<boolean> | null {
  const areOthersHeld = modeOf(run) !== "full" && canConfine();
  const held = lookAtPush(run, request.subject, { mark: markOf(request.subject), areOthersHeld });
  return (
    held?.then((message) => message !== null && answerForTurn(run, request, { reply: "reject", message })) ??
    null
  );
}

/**
 * Refuses a call that the model has made without knowing what the user has written since. False for any other, and null
 * where they have written nothing.
 */
function refuseOutdated(run: RunningTurn, request: EngineRequest): Promise<boolean> | null {
  const { added } = run.turn;
  if (added.areAllRead) return null;
  const engineSessionId = request.sessionID ?? run.engine.view?.sessionID ?? "";
  return added.arrived().then(() => {
    const refusal = added.refusalOf(request.subject, engineSessionId);
    return refusal !== null && answerForTurn(run, request, refusal);
  });
}

function askPermission(
  run: RunningTurn,
  effect: HostEffectOf<"permission">,
  subject: PermissionSubject,
): void {
  const refused = refuseUnasked(run, { rawRequestId: effect.requestId, subject });
  if (refused)
    void refused.then((isRefused) => {
      if (!isRefused && run.turn.open) showCard(run, effect, subject);
    });
  else showCard(run, effect, subject);
}

function showCard(run: RunningTurn, effect: HostEffectOf<"permission">, subject: PermissionSubject): void {
  const { toolName, input } = subject;
  const { requestId, callId, title, description, suggestions } = effect;
  const facts = factsForCard(run, subject);
  const request: RuntimeDraftOf<"permission.requested"> = {
    type: "permission.requested",
    source: "opencode",
    payload: {
      requestId,
      callId,
      toolName,
      input,
      title,
      description,
      ...facts,
      suggestions,
      planPreview: "",
      planPreviewTruncated: false,
    },
  };
  run.turn.pendingPermissions.set(requestId, {
    rawRequestId: requestId,
    sessionID: run.engine.view?.sessionID ?? "",
    request,
    shownAt: subject.lookedAt ?? Date.now(),
    files: stampFiles(subject, run.engine.cwd ?? ""),
    subject,
    facts,
  });
  run.ingest([request]);
  followCard(run, requestId);
}

/** What a card has to say later. */
export function followCard(run: RunningTurn, requestId: string): void {
  watchSources(run);
  lookForMisplaced(run, requestId);
  const subject = run.turn.pendingPermissions.get(requestId)?.subject;
  if (subject) void lookForPasswords(run, requestId, markOf(subject));
  // What has changed during the look is told at once.
  void renewCard(run, requestId);
}

/** False when the question is the user's to answer. */
function answerIfUnattended(run: RunningTurn, { requestId, questions }: HostEffectOf<"question">): boolean {
  const { view } = run.engine;
  if (!run.turn.isUnattended || !view) return false;
  const answers = questions.map(() => [NOBODY_ANSWERS_NOW]);
  void deliver("question reply failed: %s", () => view.respondQuestion(requestId, answers));
  return true;
}

export function takeQuestion(run: RunningTurn, effect: HostEffectOf<"question">): void {
  if (answerIfUnattended(run, effect)) return;
  const { requestId, questions } = effect;
  const request: RuntimeDraft = {
    type: "user_question.requested",
    source: "opencode",
    payload: { requestId, questions },
  };
  run.turn.pendingQuestions.set(requestId, {
    questions,
    rawRequestId: requestId,
    sessionID: run.engine.view?.sessionID ?? "",
    request,
  });
  run.ingest([request]);
}

/** Requests that end without an answer. The engine's side of them ends with its run. */
export function cancelRequests(run: RunningTurn): void {
  const { pendingPermissions, pendingQuestions } = run.turn;
  const permissions = [...pendingPermissions.keys()];
  const questions = [...pendingQuestions.keys()];
  pendingPermissions.clear();
  pendingQuestions.clear();
  watchSources(run);
  for (const requestId of permissions) {
    run.ingest([
      { type: "permission.resolved", source: "opencode", payload: { requestId, cancelled: true } },
    ]);
  }
  for (const requestId of questions) {
    run.ingest([{ type: "user_question.resolved", source: "opencode", payload: { requestId } }]);
  }
}

/**
 * Lets nothing run before the workspace as it is has its version. False when the answer did not arrive, or is the
 * user's to give because there is no version.
 */
export async function answerForTurn(
  run: RunningTurn,
  { rawRequestId, sessionID, subject }: EngineRequest,
  decision: PermissionReply,
): Promise<boolean> {
  const { view } = run.engine;
  if (!view) return false;
  // A call whose result waits to be shown has run.
  if (decision.reply !== "once" || subject.toolName === SHOWS_SECRETS) {
    const { tellAfter, ...answer } = decision;
    const message = tellAfter && [answer.message, await tellAfter()].filter(Boolean).join(" ");
    const whole = message ? { ...answer, message } : answer;
    return answerPermission(view, rawRequestId, whole, sessionID, run.sessionId);
  }
  const { keeper } = run.collaborators;
  if (keeper) await awaitVersion(run, keeper);
  if (keeper) await copyEndangered(run, keeper, subject);
  const care = careFor(run, subject, decision);
  if (care === "asks") {
    const judgement = decideForTurn(run, subject);
    if (judgement.verdict !== "deny") return false;
    return answerPermission(view, rawRequestId, automaticAnswer(run, judgement), sessionID);
  }
  const largeFiles = protectedPlaces(run, subject);
  const told = await toldAfter(run, subject, decision);
  const tells = [decision.tellAfter, told.tellAfter, tellChangedAfterMail(run)].filter(
    (tell) => tell !== undefined,
  );
  const terms = {
    ...(care === "only reads" && { isWorkspaceClosed: true }),
    ...(largeFiles.length > 0 && { largeFiles }),
    ...(tells.length > 0 && {
      tellAfter: async () => (await Promise.all(tells.map((tell) => tell()))).filter(Boolean).join("\n"),
    }),
  };
  return answerPermission(view, rawRequestId, { ...decision, ...terms }, sessionID, run.sessionId);
}

export function answerPermission(
  view: EngineSessionView,
  rawRequestId: string,
  decision: PermissionReply,
  sessionID?: string,
  conversation?: string,
): Promise<boolean> {
  const options = { ...(sessionID && { sessionID }), ...(conversation && { conversation }) };
  return deliver("permission reply failed: %s", () =>
    view.respondPermission(rawRequestId, decision, options),
  );
}

/**
 * Sends an answer that the engine waits for, twice if need be. False when it did not arrive. A request that the
 * engine no longer knows was answered, by the first try or by its end.
 */
export async function deliver(failed: string, send: () => Promise<unknown>): Promise<boolean> {
  for (let attempt = 1; attempt <= 2; attempt += 1) {
    try {
      await send();
      return true;
    } catch (error) {
      if (/request not found|NotFoundError/i.test(failureText(error))) return true;
      log.warn(failed, failureText(error));
    }
  }
  return false;
}
