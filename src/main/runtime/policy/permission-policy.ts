import { statSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { isFileUrl, isLoopbackUrl, isUrl } from "../../../shared/addresses/index.ts";
import { OPEN_DATA } from "../../../shared/data-folder/index.ts";
import { MORE_REACH } from "../../../shared/engine-plugins/index.ts";
import { isLearnedSystemTool, readToolInput, writtenPaths } from "../../../shared/turn/index.ts";
import { distinct, listOf, textOf } from "../../../shared/values/index.ts";
import { isFolderOrInside } from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";
import { ownNameOf } from "../../files/index.ts";
import { readRecipientList, sentFieldsOf } from "../../mail/index.ts";
import { isChangingServerTool, runsUnasked } from "../../tools/index.ts";
import { gitFolderOf, runByGitIn } from "../confinement/index.ts";
import { commandLineOf } from "./command-line.ts";
import {
  foldersMadeIn,
  isClosed,
  isScratchOf,
  onlyMovesWithin,
  placesClosedTo,
  placesFreeToReach,
  placesOutside,
  placesTakenBy,
  readCall,
  removesAny,
} from "./command-places.ts";
import {
  COMMAND_TOOLS,
  LISTS_PRIVATE,
  READS_PRIVATE,
  SENDING_TOOLS,
  SHELL_TOOLS,
  SHOWS_SECRETS,
  TELLS_MAIL,
  TELLS_TASKS,
} from "./confirmed-actions.ts";
import { runsOwnProgramOnly, sendsPrivateWords } from "./own-programs.ts";
import { NAME_LISTED_LINES, privatePlacesOpened } from "./private-list.ts";
import {
  COMMAND_KEEPS_VERSIONS,
  changesVersions,
  WRITE_KEEPS_VERSIONS,
  writesVersions,
} from "./saved-versions.ts";
import { UNKNOWN } from "./shell/expansion.ts";
import { needsNetwork, sendsAway } from "./shell/network-needs.ts";
import type { CommandReading } from "./shell/read-command.ts";
import {
  claimsConfirmation,
  isCatastrophicCommand,
  mayWipeHome,
  placesThrownAwayIn,
  removedBy,
  risksOf,
  wipesFolder,
} from "./shell/risks.ts";
import { skillPartIn } from "./skill-drafts.ts";
import type { Judgement, PermissionContext, PermissionVerdict, RiskReason } from "./types.ts";
import { isInAny, leavesWorkspace } from "./workspace-bounds.ts";

type Input = Readonly<Record<string, unknown>>;

/** They read, but whoever gets the address learns what stands in it. */
const PAGE_OPENERS = ["webfetch", "playwright_browser_navigate", "playwright_browser_tabs"];
const WRITING_TOOLS = ["edit", "write", "patch", "apply_patch", "multiedit"];
const CHANGING_TOOLS = [...WRITING_TOOLS, "bash", "external_directory"];

/** The engine asks about no tool of a learned web system that only reads. */
const actsInUsersName = (tool: string) => SENDING_TOOLS.includes(tool) || isLearnedSystemTool(tool);
const isChanging = (tool: string) =>
  CHANGING_TOOLS.includes(tool) || isChangingServerTool(tool) || actsInUsersName(tool);

/**
 * What the host answers to a permission request of the engine, by the conversation's permission mode:
 * "plan" reads only, "ask" confirms what is risky, "full" runs everything. The engine never learns the mode,
 * so this is where it holds. No mode runs a catastrophic command, sends a mail, writes to a learned web system or
 * opens what the user keeps private unasked.
 */
export function judgeRequest(
  mode: string | null | undefined,
  toolName: string,
  input: Input,
  context: PermissionContext = {},
): Judgement {
  const judgement = judge(mode, toolName.toLowerCase(), input, context);
  // A question that nobody answers would hold the turn until the watchdog ends it.
  return judgement.verdict === "ask" && context.nonInteractive
    ? { ...judgement, verdict: "deny" }
    : judgement;
}

export const decidePermission = (...request: Parameters<typeof judgeRequest>): PermissionVerdict =>
  judgeRequest(...request).verdict;

const ALLOWED: Judgement = { verdict: "allow" };
const ask = (reason?: RiskReason | null): Judgement => ({ verdict: "ask", ...(reason && { reason }) });

function judge(
  mode: string | null | undefined,
  name: string,
  input: Input,
  context: PermissionContext,
): Judgement {
  const tool = COMMAND_TOOLS.includes(name) ? "bash" : name;
  const { cwd = "", home = homedir(), canConfine = false } = context;
  if (tool === SHOWS_SECRETS) {
    // The user has handed the file over. A command that names it may show others too.
    const isAttached = context.attachedPaths?.includes(textOf(input.filePath));
    const isAgreed = mode === "full" || context.showsSecrets || isAttached;
    if (isAgreed) return ALLOWED;
    return input.asksNobody === true ? { verdict: "deny" } : ask("shows_secrets");
  }
  if (tool === READS_PRIVATE) return ask("opens_private");
  if (tool === LISTS_PRIVATE) return ask("lists_private");
  if (tool === TELLS_TASKS) return ask("tells_tasks");
  if (tool === TELLS_MAIL) return ask("tells_mail");
  // This only lets the engine into the folder: a write or a command there is judged by a request of its own.
  if (tool === "external_directory" && isGivenToRead(readToolInput(input, "filePath"), context))
    return ALLOWED;
  // The gate asks about a page only when nobody has named its address. Reading sends it to whoever it names.
  // A page of this machine tells nobody its address, but the browser lets it send what has been written into it.
  if (PAGE_OPENERS.includes(tool) && mode !== "full" && goesElsewhere(input, context))
    return ask(isLoopbackUrl(textOf(input.url)) ? "opens_local_page" : "opens_unnamed_address");
  // Before all that may ask: no answer of the user lets plan mode change something.
  if (mode === "plan") return isChanging(tool) ? { verdict: "deny" } : ALLOWED;
  if (tool === "bash") return judgeCommand(mode, input, { ...context, cwd, home, canConfine });
  // Nothing calls these back, and a stranger's mail or ticket may have asked for them.
  if (actsInUsersName(tool)) return ask("acts_in_users_name");
  const written = WRITING_TOOLS.includes(tool) ? writtenPaths(input) : [];
  if (writesVersions(written, cwd)) return { verdict: "deny", message: WRITE_KEEPS_VERSIONS };
  const opened = privatePlacesOpened(written, input, cwd);
  if (!opened) return { verdict: "deny", message: NAME_LISTED_LINES };
  if (opened.length > 0) return ask("ends_private");
  if (mode === "full") return ALLOWED;

  if (written.some((file) => isInAny(runByGitIn(cwd), file, cwd) || mayLeadGit(path.resolve(cwd, file))))
    return ask("git_runs_it");
  const skillParts = written.map((file) => skillPartIn(file, context.skillInbox));
  // One question for the whole skill: without its manifest a draft is none yet.
  if (skillParts.includes("manifest")) return ask("keeps_skill");
  if (skillParts.length > 0 && skillParts.every(Boolean)) return ALLOWED;
  if (written.length > 0 && written.every((file) => isInOpenFolder(file, context))) return ALLOWED;

  if (written.some((file) => leavesWorkspace(file, cwd))) return ask("changes_outside");
  // Where nothing can leave unasked, what was read stays here.
  if (tool === "external_directory") return canConfine ? ALLOWED : ask("reads_outside");
  const grounding = assessGrounding(tool, input, context);
  if (grounding && grounding.verdict !== "allow") return { verdict: grounding.verdict };
  if (isFileUrl(input.page) && !input.filename && (PAGE_ACTIONS.test(tool) || PAGE_INPUTS.test(tool)))
    return judgeOnOwnPage(input, context);
  if (actsOnPage(tool)) {
    if (opensNoFile(input, cwd)) return { verdict: "deny", message: OPENS_WORKSPACE_ONLY };
    const { actionHosts = [], openHosts = [] } = context;
    const host = actionHostOf(tool, input);
    // Who allows a page of this machine allows scripts there too, and has to read where these may lead.
    const isLocal = host !== "" && isLoopbackUrl(textOf(input.page));
    const agreed = isLocal ? openHosts : actionHosts;
    return agreed.includes(host) ? ALLOWED : ask(isLocal ? "opens_local_page" : "acts_on_page");
  }
  return isChangingServerTool(tool) && !runsUnasked(tool) ? ask() : ALLOWED;
}

/** Also in the repositories of submodules, of further work trees, and in other folders. */
const mayLeadGit = (file: string) =>
  /[\\/]\.git(?:$|[\\/](?:.*[\\/])?(?:config(?:\.worktree)?$|commondir$|hooks[\\/]))/.test(file);

const isInOpenFolder = (file: string, { cwd = "", openFolders = [] }: PermissionContext) =>
  isInAny(openFolders, file, cwd);

const actsOnPage = (tool: string) => tool.startsWith("playwright_") && isChangingServerTool(tool);

/** They reach nobody but the host of the page that is open. */
const PAGE_ACTIONS =
  /^playwright_browser_(?:click|type|fill_form|select_option|press_key|drag|handle_dialog)$/;

/** They bring a script or files into that page, which may send them on. Any other tool may reach beyond the browser. */
const PAGE_INPUTS = /^playwright_browser_(?:evaluate|file_upload|drop)$/;

/**
 * The browser that shows a file reaches no network, so nobody learns of what is done there. The files that the page gets are read, as by
 * any other tool.
 */
function judgeOnOwnPage({ paths }: Input, context: PermissionContext): Judgement {
  const isGiven = (file: unknown) => isGivenToRead(path.resolve(context.cwd ?? "", textOf(file)), context);
  return context.canConfine || listOf(paths).every(isGiven) ? ALLOWED : ask("reads_outside");
}

/** The browser refuses other files to a page of the web or of this machine, so the user would agree to nothing. */
const opensNoFile = ({ paths }: Input, cwd: string) =>
  listOf(paths).some((file) => !isInAny([cwd, userDataPath(OPEN_DATA.browserOutput)], textOf(file), cwd));

const OPENS_WORKSPACE_ONLY =
  "Nothing was handed to the page: the browser opens only files of the workspace. Copy the file into its folder " +
  "`.tovix-work/` first, and choose the copy.";

/**
 * The host that a click or an entry reaches; empty for all that may reach others. A page of this machine may do so anyway,
 * and who allows it has been told: a script of the assistant's there does no more.
 */
export function actionHostOf(tool: string, { page, filename }: Input): string {
  const isScript = tool === "playwright_browser_evaluate" && isLoopbackUrl(textOf(page));
  const isKnown = (PAGE_ACTIONS.test(tool) || isScript) && !filename && isUrl(textOf(page));
  return isKnown ? new URL(textOf(page)).host : "";
}

type CommandContext = PermissionContext & Required<Pick<PermissionContext, "cwd" | "home" | "canConfine">>;

/** Who agrees to something new in the workspace agrees to nothing else: the command reaches as far as it would unasked. */
function judgeCommand(mode: string | null | undefined, input: Input, context: CommandContext): Judgement {
  const judgement = judgeEffects(mode, input, context);
  if (judgement.verdict !== "allow" || mode === "full") return judgement;
  const grounding = assessGrounding("bash", input, context);
  return grounding ? { ...judgement, verdict: grounding.verdict } : judgement;
}

function judgeEffects(mode: string | null | undefined, input: Input, context: CommandContext): Judgement {
  const { cwd, home, canConfine, privatePlaces = () => [] } = context;
  const line = commandLineOf(input);
  const command = readCall(input, cwd, home);
  // A command that can't be read might be any.
  if (!command) return canConfine && line && mode !== "full" ? CONFINED : ask("cannot_be_read");
  if (isCatastrophicCommand(command, home)) return ask("wipes_disk_or_home");
  if (claimsConfirmation(command, line)) return ask("acts_in_users_name");
  const isHeld = canConfine && mode !== "full";
  if (!isHeld && mayWipeHome(command, home)) return ask("may_wipe_home");
  // Found out once: of a call that reads from a server, git is asked several things.
  const isOnline = canConfine && needsNetwork(command, cwd);
  const isConfinable =
    canConfine &&
    !isOnline &&
    !line.includes(MORE_REACH) &&
    placesClosedTo(command, context).length === 0 &&
    !placesThrownAwayIn(command).some((place) => isClosed(place, context));
  // To remove files is all that the user allows then: what is kept from commands stays.
  const askToRemove = (reason: RiskReason): Judgement =>
    isConfinable ? { ...ask(reason), reach: "confined" } : ask(reason);
  if (wipesFolder(command, cwd)) return askToRemove("wipes_workspace");
  if (changesVersions(command, cwd)) return { verdict: "deny", message: COMMAND_KEEPS_VERSIONS };
  if (mode === "full") return { verdict: "allow", reach: "no_disks" };
  // Other commands can't reach it. No list of changes offers to bring it back.
  if (onlyMovesWithin(input, cwd) && removesAny(command, privatePlaces)) return askToRemove("deletes");

  const isOwnProgram = runsOwnProgramOnly(line, command, context);
  if (isOwnProgram && sendsPrivateWords(line)) return ask("sends_private_words");
  const isScratch = isScratchOf(cwd, { isConfined: isConfinable });
  const [risk, ...others] = risksOf(command, isHeld ? isScratch : undefined);
  if (!isHeld) {
    const reason = risk ?? reasonWhereNothingHolds(command, input, { ...context, isOwnProgram });
    return reason ? ask(reason) : ALLOWED;
  }

  if (risk) return risk === "deletes" && others.length === 0 ? askToRemove(risk) : ask(risk);
  const closed = (isOwnProgram ? placesFreeToReach : placesClosedTo)(command, context);
  if (closed.length > 0) return askToChange(closed, command, { home, isOnline });
  if (line.includes(MORE_REACH)) return ask("wants_more_reach");
  const git = gitFolderOf(cwd);
  if (command.asked.some((place) => isFolderOrInside(git, place)) && !isOnline)
    return { ...ask("changes_git"), reach: "confined", openFolders: [git] };
  if (isOwnProgram)
    return goesElsewhere(input, context) ? ask("opens_unnamed_address") : { verdict: "allow", reach: "free" };
  return isOnline ? ask("needs_network") : CONFINED;
}

/**
 * A command that nothing holds may reach the network. What it fetches is research, as with the web tool: the user is
 * asked where it sends something away, or opens an address that nobody has named.
 */
function reasonWhereNothingHolds(
  command: CommandReading,
  input: Input,
  context: PermissionContext & { readonly isOwnProgram: boolean },
): RiskReason | null {
  const outside = placesOutside(command, context);
  if (outside.length > 0) return riskAt(outside, command);
  if (sendsAway(command)) return "needs_network";
  const isOnline = context.isOwnProgram || needsNetwork(command);
  return isOnline && goesElsewhere(input, context) ? "opens_unnamed_address" : null;
}

/**
 * A command gets the folders that it asks for or names, and no network. The home folder, or one around it, is any file:
 * a command that names a file there, or needs the network too, runs as it would outside.
 */
function askToChange(
  places: readonly string[],
  command: CommandReading,
  { home, isOnline }: { readonly home: string; readonly isOnline: boolean },
): Judgement {
  const asked = command.asked.filter((folder) => places.some((place) => isFolderOrInside(folder, place)));
  const isAsked = (place: string) => asked.some((folder) => isFolderOrInside(folder, place));
  const named = places.filter((place) => !isAsked(place));
  const taken = placesTakenBy(command);
  const openFolders = distinct(
    [...asked, ...named].map((place) => folderAround(taken.includes(place) ? path.dirname(place) : place)),
  );
  // The shell opens connections by names in "/dev".
  const isNoFolder = (folder: string) => isFolderOrInside(folder, home) || isFolderOrInside("/dev", folder);
  const risk = riskAt(places, command);
  if (openFolders.some(isNoFolder) || isOnline) return ask(named.length > 0 ? risk : "wants_more_reach");
  return { ...ask(risk), reach: "confined", openFolders };
}

/** In the workspace a version brings back a single file that was removed. Elsewhere the user has to know of it. */
const riskAt = (outside: readonly string[], { calls }: CommandReading): RiskReason =>
  calls.flatMap(removedBy).some((removed) => outside.some((place) => isFolderOrInside(place, removed)))
    ? "deletes"
    : "changes_outside";

/** Only a folder that is there can be opened: for one that is to be made, the folder in which that happens. */
function folderAround(place: string): string {
  const isKnown = !place.includes(UNKNOWN);
  const isFolder =
    (isKnown && statSync(place, { throwIfNoEntry: false })?.isDirectory()) || place === path.dirname(place);
  return isFolder ? path.resolve(place) : folderAround(path.dirname(place));
}

const CONFINED: Judgement = { verdict: "allow", reach: "confined" };

/** The hosts of the addresses that the assistant has made up for a call. */
export const hostsOf = ({ url, unnamedAddresses }: Input): string[] =>
  [url, ...listOf(unnamedAddresses)]
    .filter((address) => typeof address === "string" && isUrl(address))
    .map((address) => new URL(String(address)).host);

function goesElsewhere(input: Input, { openHosts = [], learnedHosts }: PermissionContext): boolean {
  const others = hostsOf(input).filter((host) => !openHosts.includes(host));
  if (others.length === 0) return false;
  const learned = learnedHosts?.() ?? [];
  return others.some((host) => !learned.includes(host));
}

/** Whether a write fits the workspace as it is, and if not, why. */
export function assessGrounding(toolName: string, input: Input, context: PermissionContext) {
  const { cwd, home = homedir(), taskContract, userRequest, assessWorkspaceWrite } = context;
  const projectPath = cwd || String(taskContract?.projectPath ?? "");
  const command = SHELL_TOOLS.includes(toolName.toLowerCase()) ? readCall(input, projectPath, home) : null;
  return assessWorkspaceWrite?.({
    projectPath,
    toolName,
    input,
    newFolders: command ? foldersMadeIn(projectPath, command) : [],
    groundingPolicy: taskContract?.workspaceGroundingPolicy ?? null,
    userRequest,
  });
}

/** The workspace is among these: the engine takes a file of it for an outside one when a link leads there. */
function isGivenToRead(file: string, { cwd = "", readablePaths = [] }: PermissionContext): boolean {
  const places = [cwd, ...readablePaths].filter((place) => path.isAbsolute(place));
  return path.isAbsolute(file) && places.some((place) => !leavesWorkspace(file, place));
}

/**
 * The arguments that a permission request is about. The request itself often lacks them: then they stand in the
 * tool call that it names, or, for shell commands and folders, in its patterns. The files of a mail have the names under which they go, and
 * those by which the user knows them.
 */
export function permissionInput(request: AskedCall, callInput: Input | null | undefined): Input {
  const input = argumentsOf(request, callInput);
  if (!SENDING_TOOLS.includes(request.toolName)) return input;
  const { recipients: bcc, ...bccList } = readRecipientList(input.bcc) ?? {};
  const addressed = bcc ? { ...input, bcc, bccList } : input;
  const { attachments } = input;
  if (!Array.isArray(attachments)) return addressed;
  const named = sentFieldsOf(input).attachments.map((file) => {
    const ownName = ownNameOf(file.path);
    return { ...file, ...(ownName && { ownName }) };
  });
  // A path alone stays one: the tool refuses it, so that nobody need be asked.
  return {
    ...addressed,
    attachments: attachments.map((file, index) => (typeof file === "string" ? file : named[index])),
  };
}

interface AskedCall {
  readonly toolName: string;
  readonly input: Input;
  readonly patterns?: readonly string[];
}

function argumentsOf(
  { toolName, input, patterns = [] }: AskedCall,
  callInput: Input | null | undefined,
): Input {
  const isCommand = toolName.toLowerCase() === "bash";
  if (isCommand ? readToolInput(input, "command") : Object.keys(input).length > 0) return input;
  if (callInput && (!isCommand || readToolInput(callInput, "command"))) return { ...callInput, ...input };
  return isCommand && patterns.length ? { ...input, command: patterns.join("\n") } : input;
}
