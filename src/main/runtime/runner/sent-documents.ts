/* Whoever writes a letter looks at it before it goes out. Afterwards nobody can change what its recipients have. */

import { existsSync, statSync } from "node:fs";
import path from "node:path";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { fieldsOf, recordsOf, textOf } from "../../../shared/values/index.ts";
import { findTurnedPictures } from "../../documents/index.ts";
import { documentsToLookAt, findSavedFromMail } from "../../evidence/index.ts";
import { adaptOpencodeMessagesPage, turnOfPrompt } from "../events/index.ts";
import { SENDING_TOOLS } from "../policy/index.ts";
import type { PermissionReply } from "../server/index.ts";
import type { EngineSessionView } from "../view/index.ts";
import { failureText, log } from "./background.ts";
import { messagePages } from "./engine-history.ts";
import { attachedFiles, changedFilesOf, stampAll } from "./file-stamps.ts";
import type { RunningTurn } from "./running-turn.ts";
import type { PermissionSubject } from "./types.ts";

/** Longer than other looks before a card: what this one misses goes out as it is. */
const LONGEST_LOOK_MS = 10_000;

/** For the model, where a mail brings what the turn has made and nobody has looked at. */
export async function tellUnseenPages(run: RunningTurn, subject: PermissionSubject): Promise<string[]> {
  const looking = findUnseenDocuments(run, subject).catch((error) => {
    log.warn("not known whether the pages of a mail's files were looked at: %s", failureText(error));
    return [];
  });
  const files = await withinTime(looking, LONGEST_LOOK_MS, () => []);
  return files.length > 0 ? [`${NOT_LOOKED_AT} ${namesOf(files)} yet. ${HOW_TO_LOOK}`] : [];
}

const NOT_LOOKED_AT = "You have not looked at the pages of";
const HOW_TO_LOOK =
  "Draw them with Tovix's render_document.cjs and look at the pictures: at all up to 12 pages, and of more at the first, the last and four between " +
  "them. Of a Word file and its PDF one is enough, and so are a few of many letters that are alike. Mend what its readers would mind, and then send it.";

const namesOf = (files: readonly string[]): string =>
  files.map((file) => JSON.stringify(path.basename(file))).join(", ");

/** For the model, where a mail brings a photographed page as the phone has saved it, which can't tell how a page lies below it. */
export async function tellTurnedPictures({ engine }: RunningTurn, { input }: PermissionSubject) {
  const files = attachedFiles(input).map((file) => path.resolve(engine.cwd ?? "", file));
  const looking = findTurnedPictures(files).catch(() => []);
  const turned = await withinTime(looking, LONGEST_LOOK_MS, () => []);
  return turned.length > 0 ? [`The words do not stand upright in ${namesOf(turned)}. ${HOW_TO_TURN}`] : [];
}

const HOW_TO_TURN =
  "Tovix's edit_pdf.cjs with `merge` makes an upright PDF of a photographed page, and leaves the photo as it is: send that PDF.";

type Message = Readonly<Record<string, unknown>>;

/** Whether the model has heard it in an earlier step than that of this call. Whoever mails thirty letters is told once. */
const tellsToLook = ({ parts }: Message, callId: string | undefined): boolean =>
  !recordsOf(parts).some(({ callID }) => callID === callId) &&
  recordsOf(parts).some(({ state }) => textOf(fieldsOf(state).error).includes(NOT_LOOKED_AT));

async function messagesOf(view: EngineSessionView, subagent?: string): Promise<Message[]> {
  const messages: Message[] = [];
  for await (const page of messagePages(view, subagent)) messages.unshift(...page);
  return messages;
}

/** By which the engine counts up. */
const idOf = ({ info }: Message): string => textOf(fieldsOf(info).id);

async function findUnseenDocuments(
  { turn, engine, sessionId }: RunningTurn,
  { callId, input, subagent }: PermissionSubject,
): Promise<readonly string[]> {
  const { view, spawnOptions } = engine;
  const workspacePath = engine.cwd ?? "";
  // The turns before have looked at their own.
  const files = attachedFiles(input)
    .map((file) => path.resolve(workspacePath, file))
    .filter((file) => (statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0) > turn.turnStartedAt);
  const env = files.length > 0 ? (spawnOptions?.buildEnv?.() ?? {}) : {};
  const hasVisionService = Boolean(env.VISION_API_KEY || env.DASHSCOPE_API_KEY);
  if (!view || files.length === 0 || !(turn.payload.allowImageFileParts || hasVisionService)) return [];

  const messages = await messagesOf(view);
  const isOwnPrompt = ({ parts }: Message) => turnOfPrompt(recordsOf(parts)) === (turn.payload.turnId ?? "");
  const start = Math.max(0, messages.findIndex(isOwnPrompt));
  // One may have drawn the pages, and the other looked at them since.
  const own = [...messages.slice(start), ...(subagent ? await messagesOf(view, subagent) : [])].sort(
    (left, right) => (idOf(left) < idOf(right) ? -1 : 1),
  );
  if (own.some((message) => tellsToLook(message, callId))) return [];
  const toolsIn = (items: readonly Message[]) =>
    adaptOpencodeMessagesPage({ items, sessionId }).conversation.flatMap(({ record }) => record?.tools ?? []);
  const [before, tools] = [toolsIn(messages.slice(0, start)), toolsIn(own)];
  const work = JSON.stringify(before);
  const isFromMail = findSavedFromMail(tools);
  return documentsToLookAt(
    {
      taskContract: turn.activeTaskContract,
      artifacts: files.map((file) => ({
        path: file,
        ext: path.extname(file).toLowerCase(),
        isMoved: isFromMail(file),
      })),
      // Of what an earlier turn has made, the model has looked at what it changed.
      fileChanges: files
        .filter((file) => work.includes(path.basename(file)))
        .map((filePath) => ({ filePath, toolId: "", status: "modified" })),
      tools,
      turnsSoFar: () => [{ tools: before }, { tools }],
      workspacePath,
    },
    () => "TOVIX_LIBREOFFICE_PROGRAM" in env,
  );
}

/** For the model, when a command has changed a file that the turn has mailed before. Undefined where it has mailed none. */
export function tellChangedAfterMail({ turn, engine }: RunningTurn): PermissionReply["tellAfter"] {
  const sent = [...turn.endedCalls.values()].flatMap(({ name, input, hasFailed }) =>
    SENDING_TOOLS.includes(name) && !hasFailed ? attachedFiles(input) : [],
  );
  if (sent.length === 0) return undefined;
  const stamps = stampAll(sent, engine.cwd ?? "");
  return async () => {
    const changed = changedFilesOf(stamps).filter((file) => existsSync(file));
    return changed.length > 0
      ? `[Tovix: this has changed ${namesOf(changed)}, which went out by mail in this turn. Its recipients have it as it was. ${UNLESS_MEANT}]`
      : "";
  };
}

const UNLESS_MEANT =
  "Unless the user has asked for that, tell them what is different now, and offer to send it again.";
