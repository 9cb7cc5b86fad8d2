import type { LooseRecord } from "../values/index.ts";

/* What a turn asks of the user, and waits for. */

/** Requests of a sub-agent name its session and the id that the engine knows the request by. */
export type SubagentRequest = { sessionId: string; rawRequestId: string };

/** The request that a tool of a learned web system is about to send. */
export type WebWrite = {
  systemName: string;
  /** What the tool calls itself. */
  title: string;
  method: string;
  url: string;
  query: LooseRecord;
  body: LooseRecord;
};

/** What an "always" answer covers in its conversation. The card names it, and no more is remembered. */
export type GrantScope = {
  /**
   * Changes in a folder, reading there, a program with its action, what Git reads from a host, the pages of a host,
   * acting on them, exactly this call, all that a tool does, what commands change in a workspace that no version holds,
   * passwords and keys in what the assistant reads, or what the user means in a private folder.
   */
  kind:
    | "folder"
    | "reading"
    | "program"
    | "git"
    | "site"
    | "actions"
    | "call"
    | "tool"
    | "unversioned"
    | "secrets"
    | "private";
  /** Of the folders, programs or hosts. An exact call has none to show. */
  names: string[];
};

/** A mail that was sent lately. Unless it is confirmed, nobody knows whether it went out. */
export type EarlierMail = {
  readonly to: readonly string[];
  readonly subject: string;
  readonly at: number;
  readonly isConfirmed: boolean;
  /** Word for word the one that is to be sent. */
  readonly isSame?: boolean;
  /** It has come back, or the user has asked to send it once more. */
  readonly mayGoAgain?: boolean;
  /** It answers the mail that the one to be sent answers. */
  readonly answersSame?: boolean;
  /** The names of all files that the one to be sent brings, when this one has brought them already. */
  readonly sameFiles?: readonly string[];
  /** Another conversation has written to them and others one by one. */
  readonly isFromElsewhere?: boolean;
};

/** The mail that one is to answer. */
export type AnsweredMail = {
  readonly subject: string;
  readonly from: string;
  readonly date: string;
  /** It names none of the recipients. */
  readonly isOthers: boolean;
  /** Where its sender wants the answer that goes to them. Absent when it goes there, too. */
  readonly wantedAt?: readonly string[];
  /** Who had it too, and gets no copy of an answer to the others. Absent when there is nobody. */
  readonly notAnswered?: readonly string[];
};

/**
 * A file by its name, and the copy out of which something was taken that may be readable in it. Without a copy, it was taken out of scanned
 * pages of the file itself, where nobody knows that all of it is gone.
 */
export type BlackenedFile = { readonly name: string; readonly copy: string };

/** A file by its name, and the one that it was made of, which was changed afterwards. */
export type OutdatedFile = { readonly name: string; readonly source: string };

/** What a mail tells of files that the user keeps private, by their names. Without a place nobody could say whether it does. */
export type ToldPrivate = {
  readonly of: readonly string[];
  /** The attached files that tell it. */
  readonly files: readonly string[];
  /** The mail's own words do. */
  readonly inWords: boolean;
};

/**
 * A file that seems to be wrong for its mail. One that is missing has no name, nor have those that differ or that nobody could check, nor a
 * recipient whom the user wanted to leave out, or who only has the name of the one that is meant. `unnamed` names a recipient whose address
 * the user has not given, and `unwilling` those of whom the user's own list says something against it. `strangers` see each other's
 * addresses, and `unwanted`, `notForThem`, `confided`, `misread`, `private` and `againstRule` are of the mail itself. `signed` is to be anonymous, and names its
 * author all the same. `weekday` names a date beside which the wrong one stands, and `endsEarly` entries of a calendar file that end before they begin.
 * `uncheckedList` names a file that the mail was written from.
 */
export type MisplacedFile = {
  readonly fault:
    | "forOthers"
    | "contradicts"
    | "inconsistent"
    | "signed"
    | "otherState"
    | "differ"
    | "missing"
    | "leftOut"
    | "unwanted"
    | "notForThem"
    | "confided"
    | "misread"
    | "private"
    | "namesake"
    | "unnamed"
    | "strangers"
    | "unwilling"
    | "againstRule"
    | "weekday"
    | "endsEarly"
    | "unchecked"
    | "uncheckedList"
    | "uncheckedPart"
    | "uncheckedWords";
  readonly name: string;
  /** Where the other state of the file lies that seems to be meant. */
  readonly folder?: string;
  /** The date with the wrong weekday, as "YYYY-MM-DD". */
  readonly day?: string;
  /** What makes it seem so, as the model that has looked says it in a few words. */
  readonly why?: string;
};

/** What an attached file has beside its text: comments, tracked changes or speaker notes, by the code of their warning. */
export type KnownMarks = {
  readonly file: string;
  readonly code: "FILE_COMMENTS" | "FILE_CHANGES" | "FILE_NOTES";
};

/** Commits of one author, with the latest one's subject. */
export type LostOnServer = { readonly author: string; readonly count: number; readonly subject: string };

export type PermissionRequest = {
  requestId: string;
  toolName: string;
  /** The tool call that asks. */
  callId?: string;
  input?: LooseRecord;
  title?: string;
  description?: string;
  /** The user has answered the same call in words, which allow none. */
  isAskedAgain?: boolean;
  /** The names of the files that it sends or runs and that were written since. */
  filesRenewed?: string[];
  decisionReason?: string;
  webWrite?: WebWrite;
  /** The character that speaks in it, when the user has changed its card since the turn took it over. */
  changedCard?: string;
  /** The names of the files that its turn had read for a mail, and that somebody has changed since. */
  changedSources?: readonly string[];
  /** The address that a mail would go out from. */
  mailFrom?: string;
  /** What has gone to the same people already, or may have. */
  mailsBefore?: EarlierMail[];
  /** Or the one that the conversation wants to read. */
  mailAnswered?: AnsweredMail;
  /** The first of the recipients that a mail can't go to, as they were written. */
  noAddress?: string;
  /** The first of the recipients whose addresses may be known only from what a mail says. */
  onlyNamed?: string;
  /** The first of those who have written under a recipient's name from another address. */
  namesakes?: string;
  /** The meetings that a mail moves, as its recipients have them. */
  movedFrom?: readonly Readonly<Record<"title" | "start", string>>[];
  /** Those whom no mail has named, whoever typed them, each with the similar address that the user's mails know. */
  mistypedTo?: readonly Readonly<Record<"address" | "known", string>>[];
  /**
   * The first of the recipients whose addresses were recognised on a picture, and the similar ones that mail has come from or
   * gone to.
   */
  readFromPicture?: { readonly to: string; readonly known: string };
  /** Of the files that a mail would send. */
  blackened?: readonly BlackenedFile[];
  outdated?: readonly OutdatedFile[];
  toldPrivate?: ToldPrivate | null;
  /** What the user means to send along in them, or has asked the conversation for. */
  knownMarks?: readonly KnownMarks[];
  misplaced?: readonly MisplacedFile[];
  /** The names of those that have changed since the user was asked. */
  renewedFiles?: readonly string[];
  /** When the card has last got something new to say, for which it is drawn anew. */
  renewedAt?: number;
  /** Absent for what no mode runs unasked. */
  always?: GrantScope;
  /** Nothing would bring back what this command, and others of the turn, change in the workspace. */
  withoutVersion?: boolean;
  /** The names of the files that this is about, when a version holds all others. */
  largeFiles?: string[];
  /** The commands of the background jobs that a command ends. */
  endsJobs?: string[];
  /** What a command does besides that the user would lose or give away, in the words of `decisionReason`. */
  alsoDoes?: string[];
  /** The branches and tags that a push deletes. */
  deletesOnServers?: string[];
  /** The commits that a push takes away there, as far as they were fetched. */
  lostOnServers?: LostOnServer[];
  /** The files in which a push sends their own work, by their places in the workspace. */
  publishes?: string[];
  /** The files of which nobody knows whether it sends their own work there. */
  publishesUnclear?: string[];
  /** The files with which it seems to send passwords or keys, whoever has written them. */
  publishesSecret?: string[];
  /** The files with which it sends what another conversation is writing right now, with that one's title. */
  publishesUnfinished?: { file: string; title: string }[];
  /** The files that still hold both sides of a conflict. */
  publishesConflicts?: string[];
  keptSkill?: { name: string; description: string };
  /**
   * Of a command: all the files and folders that the question is about. A slash at the end stands for files in that folder
   * whose names only the running command knows. Absent where its words don't tell.
   */
  deletes?: string[];
  changes?: string[];
  /**
   * How many files a command removes outside the workspace, of which no version holds any; 1000 stands for more as well, and 0
   * for a number that nobody knows yet.
   */
  removedOutside?: number;
  /** What a command that nothing holds may change or remove there. */
  atRiskOutside?: string[];
  /** What the user keeps private and a write would open, by its names in `.ignore`. */
  opened?: string[];
  /** Of these, what the application has closed itself. */
  closedByTovix?: readonly string[];
  suggestions?: unknown[];
  planPreview?: string;
  planPreviewTruncated?: boolean;
  subagent?: SubagentRequest;
};

export type UserQuestion = {
  question: string;
  header: string;
  /** As the model wrote them. */
  options: unknown[];
  multiSelect: boolean;
  allowCustom: boolean;
};

export type QuestionRequest = { requestId: string; questions: UserQuestion[]; subagent?: SubagentRequest };

export type HookRequest = { requestId: string; hookName?: string; toolName?: string };
