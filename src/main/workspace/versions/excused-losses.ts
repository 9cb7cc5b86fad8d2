import { distinct } from "../../../shared/values/index.ts";
import { contentOf, mapFew } from "./disk.ts";
import {
  findRewritten,
  isWorkLost,
  linesOfAll,
  type RewrittenFile,
  readBefore,
  readTexts,
} from "./lost-files.ts";
import { readPast, recordOf, writePast } from "./past-contents.ts";
import type { AskRepositories } from "./repository.ts";
import type { VersionStore } from "./store.ts";
import { examineFiles } from "./walk.ts";

const MOST = 1000;

/**
 * The files whose work has gone with a stash or a branch, each once: as commands took it from them, nothing was lost as long as
 * that was there.
 */
export async function takeLetGo(
  store: VersionStore,
  root: string,
  { since, ask }: { readonly since: number; readonly ask: AskRepositories },
): Promise<RewrittenFile[]> {
  const past = [...(await readPast(store, "excused"))];
  const excused = past.slice(-MOST).flatMap((record) => {
    const [version = "", before = "", ...file] = record.split(" ");
    // The records may have come with a stranger's folder.
    return /^\w/.test(version) ? { version, before, file: file.join(" ") } : [];
  });
  const letGo = await ask(excused, (project, own) => project.letGo(own, since));
  if (letGo.length === 0) return [];
  const gone = new Set(letGo.map(recordOf));
  const others = past.filter((record) => !gone.has(record));
  writePast(store, "excused", others);
  const found = await mapFew(distinct(letGo.map(({ version }) => version)), async (id) => {
    const { stored } = await store.filesOf(id);
    const isMeant = (file: string) => letGo.some((one) => one.version === id && one.file === file);
    return findRewritten(store, root, { id, stored }, await store.touchedSince(id), isMeant);
  });
  const lost = await findWorkLost(store, root, found.flat(), { ask, isUsers: true });
  return lost.map((one) => ({ ...one, loss: "letGo" }));
}

/**
 * Those of the files with which lines are gone that stand nowhere else, because something older stands there again, or nothing.
 * Where they were the user's for certain (`isUsers`), also because they were written over.
 */
export async function findWorkLost(
  store: VersionStore,
  root: string,
  missing: readonly RewrittenFile[],
  {
    ask,
    isUsers,
    isOlder: isKnownOlder = () => false,
  }: {
    readonly ask: AskRepositories;
    readonly isUsers: boolean;
    readonly isOlder?: (one: RewrittenFile) => boolean;
  },
): Promise<RewrittenFile[]> {
  if (missing.length === 0) return [];
  const versions = distinct(missing.map(({ version }) => version.id));
  const touched = new Set((await mapFew(versions, (id) => store.touchedSince(id))).flat());
  for (const { file } of missing) touched.delete(file);
  const committed: Buffer[] = [];
  await ask(missing, async (project, own) => {
    committed.push(...(await project.committedContents(own, { isReached: true })));
    return [];
  });
  const present = missing.map(({ file, now }) => ({ file, before: now }));
  const others = await examineFiles(root, [...touched]);
  const [before, texts, held] = await Promise.all([
    readBefore(store, missing),
    readTexts(others),
    ask(present, (project, own) => project.committedBefore(own)),
  ]);
  const known = { committed: linesOfAll(committed), elsewhere: linesOfAll(texts.values()) };
  const isLost = await mapFew(missing, async (one) => {
    const { file, now } = one;
    // What git has there was no work on the text that has gone.
    const isOlder = !now || held.some((other) => other.file === file) || isKnownOlder(one);
    const content = await contentOf(`${root}/${file}`);
    const text = { before: before.get(one), now: content, found: undefined, isOlder, isUsers };
    return isWorkLost(text, known);
  });
  return missing.filter((_, index) => isLost[index]);
}
