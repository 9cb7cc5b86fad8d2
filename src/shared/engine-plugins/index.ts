/* What the main process and the plug-ins inside the engine agree on. */

import type { PictureBox, PictureWord } from "../picture-words/index.ts";
import type { CommandLaunch } from "./command-launch.ts";
import { CALL_WAS_MADE, HOOK_DENIED } from "./hooks.ts";

export * from "./command-launch.ts";
export { asksByExitCode, FAILED_STEP } from "./failed-steps.ts";
export * from "./git-marks.ts";
export * from "./hooks.ts";
export * from "./identity.ts";
export * from "./job-tools.ts";
export * from "./private-places.ts";
export * from "./shown-data.ts";
export * from "./unseen-files.ts";

/** Holds a value of its own for each engine process. Commands that inherit it are ended with that engine. */
export const ENGINE_MARK_VARIABLE = "TOVIX_ENGINE_MARK";

/** Stands in a conversation's guide before what changes with its files. Providers cache a prompt up to its first change. */
export const CHANGING_GUIDANCE_MARK = "<!-- What follows changes with the workspace. -->";

/** Begin the lines of a message that say where its attached files are. The second names what the user's copy was made of. */
export const ATTACHED_PLACE = { source: "  source path: ", original: "  original path: " };

export const attachedPlaces = (message: string): string[] =>
  message.split("\n").flatMap((line) => {
    const label = Object.values(ATTACHED_PLACE).find((one) => line.startsWith(one));
    return label ? line.slice(label.length) : [];
  });

/** Begins a titled block of a turn's prompt. */
export const openingLayerTag = (title: string): string => `<tovix_layer title="${title}">`;

/** The block that holds the user's own words. It stands last. */
export const USER_LAYER = "user_original_request";

/** In the application's data folder: what has become of files without the model's doing. */
export const FILE_VERDICTS_FILE = "file-verdicts.json";

/** With this error the plug-in `answer-end` ends the engine's work. It says nothing of what the answer holds. */
export const ANSWER_WITHOUT_END = "The model's answer ended without a reason to stop.";

/** The environment variable that holds a `ToolGateAddress` as JSON. */
export const TOOL_GATE_VARIABLE = "TOVIX_TOOL_GATE";

export interface ToolGateAddress {
  readonly url: string;
  readonly secret: string;
  /** Of the main process. */
  readonly processId: number;
}

/** A call that waits for the host's verdict, mostly before it runs. */
export interface GatedCall {
  readonly directory: string;
  readonly sessionID: string;
  readonly callID: string;
  readonly tool: string;
  readonly args: unknown;
  /** The engine's rules say that the user decides about this tool. */
  readonly isAskedAbout: boolean;
  /** The address of the page that the conversation's browser shows. */
  readonly page: string;
  /** The web addresses in the arguments that neither the user nor a page has named. */
  readonly unnamedAddresses: readonly string[];
  /** What earlier commands have left in the temp folders. */
  readonly madeTempFiles: readonly string[];
  /** The call has run, and its result would show the model the passwords or keys of these lines, which "…" stands for. */
  readonly secretLines?: readonly string[];
  /** The model hasn't said that it needs them, so no card is shown: only what the user allows without one is allowed. */
  readonly asksNobody?: boolean;
  /** The subject of the mail in which they stand. */
  readonly secretMail?: string;
  /** The call is to read one of these files, which the user keeps private, and others of its step the rest. */
  readonly privateFiles?: readonly string[];
}

/** A command that has run, by its call. The answer's message is told to the model beside the result. */
export interface EndedCall {
  readonly ended: string;
}

/** A background job that the model is being told about. The answer's message becomes a part of that. */
export interface ShownJob {
  readonly directory: string;
  /** In milliseconds. */
  readonly jobStartedAt: number;
}

/** A workspace in which something has left its place that the user keeps private. The host finds it again before it answers. */
export interface LeftPlaces {
  readonly leftIn: string;
}

/** A workspace to which a tool has brought files from elsewhere. The host closes what is private among them before it answers. */
export interface BroughtFiles {
  readonly broughtTo: string;
}

/** Files that a tool of the conversation has just written. What it knows of private files may stand there. */
export interface WrittenFiles {
  readonly writtenIn: string;
  readonly files: readonly string[];
  readonly sessionId: string;
}

/** The workspace whose list of private files the conversation has just written. */
export interface WrittenList {
  readonly listedIn: string;
  readonly sessionId: string;
}

/** Has a folder for each file of the workspace, by its path there. As the model reads that, it is filled with what the file held before. */
export const EARLIER_FOLDER = ".tovix-work/earlier";

/** The model reads such a folder. The answer's message says what is missing there. */
export interface EarlierFile {
  readonly directory: string;
  /** By its path in the workspace, with forward slashes. */
  readonly earlierOf: string;
}

/** A private file that a conversation is to read. It gets a copy without a question if it knows already what the file holds. */
export interface WantedFile {
  readonly directory: string;
  readonly wantedFile: string;
  readonly sessionId: string;
  /** The user has let it open one of the files in that folder, be it in an earlier turn. */
  readonly isAllowed?: boolean;
  readonly wasAllowedBefore?: boolean;
}

/** A private place of which the conversation may be allowed to read what the user means. The answer has the `folder` then. */
export interface OpenedPlace {
  readonly directory: string;
  readonly openedAround: string;
  readonly sessionId: string;
}

/**
 * What a call has read, with marks in the place of values that could be passwords or keys. The answer's `secretMarks` says
 * which are.
 */
export interface ReadExcerpt {
  /** Of the conversation. */
  readonly sessionID: string;
  readonly args: unknown;
  readonly excerpt: string;
  /** What the user has asked for lately, the newest last. */
  readonly requests: readonly string[];
  /** Digests by which the host knows again what has opened nothing. */
  readonly values: readonly string[];
}

/** A picture as a data URL, to be made smaller for the model if it is large. The answer tells its words, where they are known. */
export interface ShownPicture {
  readonly picture: string;
  /** Beside which a program of ours may have noted them. */
  readonly file?: string;
  /** Otherwise they are recognised, which takes seconds. */
  readonly isToRecognise?: boolean;
  /** What the model must not see. The answer is the picture with these places covered, and nothing else. */
  readonly covers?: readonly PictureBox[];
}

/** A document that the model is to see as it is. The answer's `text` says what can be read of it in seconds. */
export interface ShownDocument {
  readonly shownDocument: string;
}

export interface GateVerdict {
  readonly allow: boolean;
  /** For a call that runs a command. */
  readonly launch?: CommandLaunch;
  /** All that the user has written in the conversation, where a program of ours may look for the password of a file. */
  readonly userTexts?: readonly string[];
  /** For the model: why not, or what a command has brought about. */
  readonly message?: string;
  /** Of a private file that the conversation may read. */
  readonly copy?: string;
  /** What it says, for a document that the engine's `read` can't show. */
  readonly copyText?: string;
  /** Or what is in the private folder. */
  readonly names?: readonly string[];
  /** Or the private folder around it, which the user has opened to the conversation in an earlier turn. */
  readonly folder?: string;
  /** "harmless" when a model has said so of these values before. Missing when none could tell. */
  readonly secretMarks?: readonly number[] | "harmless";
  /** The smaller one. Missing for a picture that can be sent as it is. */
  readonly picture?: string;
  readonly text?: string;
  /** Those on a picture. */
  readonly words?: readonly PictureWord[];
  /** They were read off it, and some signs may be others. */
  readonly areRecognised?: boolean;
}

const REJECTED = "The user rejected permission to use this specific tool call";
const FORBIDDEN = "The user has specified a rule which prevents you from using this specific tool call";

const ANSWERED = "The user was asked about this call and answered in words, so it has not run";

/** For a call whose card the user has answered by writing. Only its buttons allow a call, whatever the words say. */
export const answeredInWords = (words: string): string =>
  `${ANSWERED}. They wrote: ${JSON.stringify(words)}. Do as they say. For what they agree to, make the call again as they want it: they then see it once more, with a button that allows it.`;

/** What the user has written in place of a yes or no. "" for any other refusal. */
export function wordsAnsweredIn(error: string): string {
  const [, words] = error.match(/They wrote: ("(?:[^"\\]|\\.)*")/) ?? [];
  return words && error.includes(ANSWERED) ? JSON.parse(words) : "";
}

/** Part of each refusal of what a card would have asked, in a turn that nobody watches. */
export const NOBODY_AGREES_NOW = "nobody can agree to that now";

/** Part of each refusal that comes from the application alone. */
const UNASKED = "the user was not asked";

/** Begins the refusal of a call that the permission mode or the application itself rules out. */
export const RULED_OUT = `Tovix has not let this run, and ${UNASKED}.`;

/** Begins the refusal of a call that nobody was asked about, since the system would not take what it sends. */
export const USER_NOT_ASKED = "The user was not asked, since the system's form does not take this.";

/** Begins the refusal of a mail whose attached file can hardly be meant as it is: it is older than the one that it was made of, for instance. */
export const FILE_DOUBTFUL = "Nothing was sent, and the user was not asked yet";

/** Begins the refusal of a command that may commit open work of the user and publish it at once. */
export const PUSH_HELD =
  "Nothing has run, and the user was not asked yet, since this may commit and publish work of theirs.";

/** Part of each refusal of a call for what the user keeps private. */
export const ASKS_ONLY_ON_THEIR_WORD = "If the user has said that you may read";

/** Begins the refusal of one for a file that the conversation has a copy of. */
export const HAS_COPY = "The user keeps this private, and has let this conversation read a copy of it";

/** Begins what a call for a private folder gets once the user has agreed. */
export const SEES_NAMES = "The user lets you see the names in";

/** Begins the refusal of a call for what the application keeps itself, as long as something is private. */
export const OWN_DATA_CLOSED = "Tovix keeps this for itself";

/** The engine's own words for a refused call, so that a refusal reads the same whichever side asked. */
export function refusalText(message?: string): string {
  if (message?.startsWith(ANSWERED)) return message;
  return message ? `${REJECTED} with the following feedback: ${message}` : `${REJECTED}.`;
}

/**
 * What the error of a tool call says of one that was refused and never ran, as its metadata. Null for any other. The
 * engine keeps nothing else of a refusal.
 */
export function refusalIn(error: string): {
  refused: true;
  userAnswer?: "words" | "none" | "notAsked" | "outdated" | "staged" | "private" | "names" | "unasked";
} | null {
  if (error.includes(ANSWERED)) return { refused: true, userAnswer: "words" };
  if (error.includes(SEES_NAMES)) return { refused: true, userAnswer: "names" };
  if ([ASKS_ONLY_ON_THEIR_WORD, HAS_COPY, OWN_DATA_CLOSED].some((words) => error.includes(words)))
    return { refused: true, userAnswer: "private" };
  const isRefusal = error.startsWith(HOOK_DENIED)
    ? !error.endsWith(CALL_WAS_MADE)
    : error.startsWith(REJECTED) || error.startsWith(FORBIDDEN);
  if (!isRefusal) return null;
  if (error.includes(USER_NOT_ASKED)) return { refused: true, userAnswer: "notAsked" };
  if (error.includes(FILE_DOUBTFUL)) return { refused: true, userAnswer: "outdated" };
  if (error.includes(PUSH_HELD)) return { refused: true, userAnswer: "staged" };
  if (error.includes(NOBODY_AGREES_NOW)) return { refused: true, userAnswer: "none" };
  return error.includes(UNASKED) ? { refused: true, userAnswer: "unasked" } : { refused: true };
}
