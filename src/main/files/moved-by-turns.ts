/*
 * Who has a folder tidied has private files moved too. No list of changes names these, and whoever rejects the whole work wants them back in
 * their places.
 */
import { existsSync, mkdirSync, renameSync, rmdirSync, statSync } from "node:fs";
import path from "node:path";
import { errorMessage, getLogger, isInsideFolder } from "../base/index.ts";
import { keptEntries } from "./kept-entries.ts";
import { identityOf, linesIn, takeOffList } from "./private-lists.ts";
import { untell } from "./private-news.ts";
import { findPrivatePlaces } from "./private-places.ts";

interface Move {
  readonly sessionId: string;
  readonly folder: string;
  /** By their names in the workspace. */
  readonly from: string;
  readonly to: string;
  readonly at: number;
}

const kept = keptEntries<Move>("private-moves.json", 2000);

/** The private files that commands have removed, by their conversations. Until the turn ends they stay private, so no list of changes shows them. */
const removed = new Map<string, readonly string[]>();

/** What the turn that ends has had removed. */
export function takeRemoved(sessionId: string): readonly string[] {
  const places = removed.get(sessionId) ?? [];
  removed.delete(sessionId);
  return places;
}

/** To be called before a command moves files, and its answer once the lists name these in their new places. */
export async function noteMoves(workspace: string, sessionId: string): Promise<() => Promise<void>> {
  const placesNow = async () => {
    const lines = linesIn(findPrivatePlaces(workspace).workspaces);
    const places = lines.map(async ({ folder, name }) => ({
      ...{ folder, name, identity: await identityOf(path.join(folder, name)) },
    }));
    return (await Promise.all(places)).filter(({ identity }) => identity);
  };
  const before = await placesNow();
  return async () => {
    const at = Date.now();
    const now = await placesNow();
    const isThere = new Set(now.map(({ identity }) => identity));
    const gone = before.flatMap(({ folder, name, identity }) =>
      isThere.has(identity) ? [] : path.join(folder, name),
    );
    if (gone.length > 0) removed.set(sessionId, [...(removed.get(sessionId) ?? []), ...gone]);
    const moved = now.flatMap(({ folder, name: to, identity }) => {
      const from = before.find((one) => one.identity === identity && one.folder === folder)?.name ?? to;
      return from === to ? [] : { sessionId, folder, from, to, at };
    });
    if (moved.length > 0) kept.write([...kept.read(), ...moved]);
  };
}

/** What a conversation has moved in this time. True if there was any. */
export function moveBack(
  sessionId: string,
  { startedAt, endedAt }: Readonly<Record<"startedAt" | "endedAt", number>>,
): boolean {
  const moves = kept.read();
  const own = moves.filter(
    (move) => move.sessionId === sessionId && move.at >= startedAt && move.at <= endedAt,
  );
  if (own.length > 0) kept.write(moves.filter((move) => !own.includes(move)));
  for (const { folder, from, to } of own.toReversed()) {
    const [place, target] = [path.join(folder, to), path.join(folder, from)];
    if (existsSync(target) || !existsSync(place)) continue;
    try {
      mkdirSync(path.dirname(target), { recursive: true });
      renameSync(place, target);
      // The user's own line still names it there. Where there is none, the list follows the file.
      const lines = linesIn([folder]);
      const moved = lines.find((line) => line.name === to);
      if (moved && lines.some((line) => line.name === from)) takeOffList(moved);
      untell(to);
      const [old, left] = [path.dirname(target), path.dirname(place)];
      const wasMovedToo = path.basename(old) === path.basename(left);
      removeMade(folder, left, startedAt, wasMovedToo ? 0 : startedAt);
    } catch (error) {
      getLogger("files").warn("%s stays where it was moved: %s", to, errorMessage(error));
    }
  }
  return own.length > 0;
}

/** The folders that are empty now, and that the turn has made. One that it has moved is older. */
function removeMade(workspace: string, folder: string, startedAt: number, since = startedAt): void {
  if (!isInsideFolder(workspace, folder) || statSync(folder).birthtimeMs < since) return;
  try {
    rmdirSync(folder);
  } catch {
    // Something else lies there.
    return;
  }
  removeMade(workspace, path.dirname(folder), startedAt);
}
