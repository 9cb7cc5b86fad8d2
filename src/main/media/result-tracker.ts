import { readdir, readFile, rm } from "node:fs/promises";
import path from "node:path";
import {
  GENERATED_ASSETS_FOLDER,
  generatedMediaPaths,
  MEDIA_RESULTS_FOLDER,
} from "../../shared/generated-media/index.ts";
import { isPlainRecord, type LooseRecord, textOf } from "../../shared/values/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import { inUserLanguage } from "../preferences/index.ts";

/** So long the turn that ran the script has to show the media itself. */
export const GRACE_MS = 30_000;
const RECENT_MESSAGES = 12;
const MAX_POSTS = 5;

const log = getLogger("media-results");

export interface TrackerNeighbours {
  workspaces(): readonly { readonly id: string; readonly path: string }[];
  /** Those that the user can see, in their stored order. */
  conversationsOf(workspaceId: string): readonly { readonly id: string; readonly updatedAt: string }[];
  activeConversation(): string | null;
  ownerOfEngineSession(engineSessionId: string): string | undefined;
  /** Those that are at work or have messages waiting. */
  busyConversations(): readonly string[];
  recentMessages(sessionId: string, count: number): readonly unknown[];
  /** Adds an answer without a message of the user. */
  post(sessionId: string, label: string, answer: string): Promise<{ readonly ok: boolean }>;
}

/**
 * A turn can end while its media script still runs. The script leaves a record of what it saved, and the tracker puts
 * those media into the conversation unless they stand there already. A record is deleted only once they do.
 */
export function createMediaResultTracker(neighbours: TrackerNeighbours) {
  /** By the record's file, until it is deleted. A posted record counts as having used up its posts. */
  const posts = new Map<string, number>();
  let timer: NodeJS.Timeout | undefined;

  async function sweep(now = Date.now()): Promise<void> {
    for (const workspace of neighbours.workspaces()) {
      const folder = path.join(workspace.path, GENERATED_ASSETS_FOLDER, MEDIA_RESULTS_FOLDER);
      const names = await readdir(folder).catch(() => []);
      for (const file of names
        .filter((name) => name.endsWith(".json"))
        .map((name) => path.join(folder, name))) {
        try {
          if (!(await settle(file, workspace.id, now))) continue;
          await rm(file, { force: true });
          posts.delete(file);
        } catch (error) {
          log.debug("%s waits for the next sweep: %s", file, errorMessage(error));
        }
      }
    }
  }

  /** True when nothing more is to be done for the record. */
  async function settle(file: string, workspaceId: string, now: number): Promise<boolean> {
    const tried = posts.get(file) ?? 0;
    const record = parseRecord(await readFile(file, "utf8"));
    if (!record || tried >= MAX_POSTS) return true;
    const createdAt = Number(record.createdAt) || 0;
    if (now - createdAt < GRACE_MS) return false;

    // No wait from here to the post: no turn can start after the conversations were found free.
    const content = textOf(record.content);
    const conversations = neighbours.conversationsOf(workspaceId);
    const ids = conversations.map(({ id }) => id);
    // Also where there is nothing to post: what goes from the workspace during a turn is told as lost.
    if (neighbours.busyConversations().some((id) => ids.includes(id))) return false;
    // A look at a conversation loads its history, and one that has not changed since cannot show the media.
    const changed = conversations.filter(({ updatedAt }) => !(Date.parse(updatedAt) < createdAt - GRACE_MS));
    if (changed.some(({ id }) => alreadyShown(id, generatedMediaPaths(content)))) return true;
    const asker = neighbours.ownerOfEngineSession(textOf(record.engineSessionId));
    const target = [asker, neighbours.activeConversation(), ids.at(-1)].find((id) => id && ids.includes(id));
    if (!target) return false;

    const label =
      record.type === "video"
        ? inUserLanguage("🎬 视频已生成", { code: "VIDEO_GENERATED" })
        : inUserLanguage("🖼️ 图片已生成", { code: "IMAGE_GENERATED" });
    posts.set(file, tried + 1);
    const { ok } = await neighbours.post(target, label, `${label}\n${content}`);
    if (ok) posts.set(file, MAX_POSTS);
    return ok;
  }

  function alreadyShown(sessionId: string, paths: readonly string[]): boolean {
    const shows = (value: unknown): boolean => {
      if (typeof value !== "string")
        return typeof value === "object" && Object.values(value ?? {}).some(shows);
      const declared = generatedMediaPaths(value);
      return paths.some((file) => value.includes(file) || declared.includes(file));
    };
    return shows(neighbours.recentMessages(sessionId, RECENT_MESSAGES));
  }

  return {
    sweep,
    /** The next sweep is timed from the end of the last, so that two never overlap. */
    start(intervalMs = 5000): void {
      timer = setTimeout(() => void sweep().finally(() => timer?.refresh()), intervalMs).unref();
    },
    stop(): void {
      clearTimeout(timer);
      timer = undefined;
    },
  };
}

function parseRecord(text: string): LooseRecord | null {
  try {
    const record: unknown = JSON.parse(text);
    return isPlainRecord(record) && textOf(record.content) ? record : null;
  } catch {
    return null;
  }
}
