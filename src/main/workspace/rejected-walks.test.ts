import { execFile } from "node:child_process";
import { cpSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { promisify } from "node:util";
import { expect, it } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";
import { seededRandom } from "../../shared/testing/seeded-random.ts";
import { dataFolderForTest } from "../config/data-folder-fixture.ts";
import type { AskWhether } from "./by-hand.ts";
import type { ChangingCall } from "./changing-call.ts";
import { numberedLines, recordChanges } from "./folder-fixture.ts";
import { WorkspaceVersionService } from "./index.ts";

/** What changes in a command's first moment is the command's. */
const MOMENT = 1100;
/** The shortest of those by which lines were once lost, or names left. */
const SEEDS = [
  298, 300, 291, 176, 133, 131, 173, 182, 223, 239, 224, 60, 238, 91, 70, 106, 262, 187, 215, 250, 138, 96,
  191, 82,
];
/** The same, and those by which one file was taken for another, when the user saved several at once. */
const SEEDS_OF_MANY = [2243, 2045, 2051, 2099, 20038, 30362, 50029];
/** And those in which something else got the old name. */
const SEEDS_OF_REPLACED = [5, 22, 36, 74, 83];

const execute = promisify(execFile);
const run = async (folder: string, line: string) =>
  (await execute("/bin/sh", ["-ec", line], { cwd: folder, encoding: "utf8" })).stdout;

/** Answers as a model does that knows which lines the user has typed, or takes the one for the other. */
const judge =
  (isRight: boolean): AskWhether =>
  async (_, { texts, statements }) => {
    const changed = (texts.changed_meanwhile ?? "").split("\n\n");
    return statements.map((statement) => {
      const part = changed.find((one) => statement.includes(one.split(":\n")[0] ?? "")) ?? "";
      const lines = part.split("\n").filter((line) => /^[+-] /.test(line));
      const isByHand = statement.startsWith("Somebody");
      return lines.some((line) => line.includes("typed") === isByHand) === isRight;
    });
  };

/** Each for all files that stand there, or for one. */
const renamings = (move: string, one: string, to: string) => [
  `for f in docs/* wiki/*; do [ ! -f "$f" ] || ${move} "$f" "\${f%.*}.${to}"; done`,
  `mkdir -p ${to}; for f in docs/* wiki/*; do [ ! -f "$f" ] || ${move} "$f" ${to}/; done`,
  `mkdir -p wiki; for f in docs/*; do [ ! -f "$f" ] || ${move} "$f" wiki/; done`,
  `mkdir -p docs; for f in wiki/*; do [ ! -f "$f" ] || ${move} "$f" docs/; done`,
  `${move} ${one} ${one}.${to}`,
];

/** Something else stands under the old names then. */
const replacings = (move: string, one: string, to: string) => [
  ...["echo new", `head -n 3 ${one}.${to}`, `cat ${one}.${to}`].map(
    (write) => `${move} ${one} ${one}.${to}; ${write} > ${one}`,
  ),
  `mkdir -p ${to}; ${move} ${one} ${to}/; echo new > ${one}`,
  `for f in docs/*; do ${move} "$f" "$f.${to}"; echo new > "$f"; done`,
];

/** The lines of one file that another one holds. */
const strayLines = (name: string, text: string) =>
  text.split("\n").filter((line) => / of \w+$/.test(line) && !line.endsWith(` of ${name.split(".")[0]}`));

/**
 * Turns rename and edit files, while the user types in them, at once in several if `areMany`. Answers what a "Reject all" did wrong: it
 * may take no line that only the user has typed, unless the question names that file as one that loses something, no file may get lines
 * of another one, and without typing all is as before.
 */
async function walk(
  seed: number,
  begun: string,
  { areMany = false, isReplacing = false } = {},
): Promise<string[]> {
  const random = seededRandom(seed);
  const pick = <Item>(items: readonly [Item, ...Item[]]) =>
    items[Math.floor(random() * items.length)] ?? items[0];
  const folder = path.join(folderForTest(), "work");
  cpSync(begun, folder, { recursive: true });
  await run(folder, "git status");
  const at = (name: string) => path.join(folder, name);
  const read = () =>
    readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter((file) => file.isFile() && !path.relative(folder, file.parentPath).startsWith("."))
      .map((file) => path.join(file.parentPath, file.name))
      .sort()
      .map((file) => [file, readFileSync(file, "utf8")] as const);
  const anyFile = () => path.relative(folder, pick(read().map(([file]) => file) as [string, ...string[]]));

  const steps: string[] = [];
  let typed = 0;
  const type = (name = anyFile(), isSavedAnew?: boolean) => {
    const lines = Array.from({ length: pick([1, 4, 30]) }, () => `typed ${++typed}.\n`).join("");
    const text = readFileSync(at(name), "utf8");
    // Many editors write another file, and give it the name of the first.
    const target = isSavedAnew ? `${at(name)}~` : pick([at(name), `${at(name)}~`]);
    writeFileSync(target, pick([lines + text, text + lines]));
    renameSync(target, at(name));
    steps.push(`type up to ${typed} in ${name}`);
  };
  /** The disk gives the number of each file that was replaced to the next new one. */
  const typeInMany = () => {
    const names = read().map(([file]) => path.relative(folder, file));
    for (const name of random() < 0.5 ? names : names.reverse()) if (random() < 0.8) type(name, true);
  };

  const versions = new WorkspaceVersionService({ packFolder: () => "", installPack: async () => undefined });
  const model = pick([judge(true), judge(true), judge(false), async () => null]);
  const changes = recordChanges(folder, versions, () => null, model);
  const sessionId = `s${seed}`;
  const takeTurn = async (turnId: string, isTyping: boolean) => {
    const found = read();
    const baseline = await versions.captureBaseline(folder);
    const turn = { sessionId, turnId, turnStartedAt: Date.now() };
    const calls: ChangingCall[] = [];

    const edit = () => {
      const [name, id] = [anyFile(), `edit ${steps.length}`];
      changes.captureBeforeSnapshot(sessionId, id, "Write", { filePath: at(name) });
      writeFileSync(at(name), readFileSync(at(name), "utf8").replace("\n", `\n${id}\n`));
      changes.emitDiffForTool(sessionId, id, turnId, { calls });
      steps.push(`${id} in ${name}`);
    };
    const command = async () => {
      const move = pick(["mv", "git mv"]);
      const replacing =
        isReplacing && random() < 0.6 && pick(replacings(move, anyFile(), "md") as [string, ...string[]]);
      const line =
        replacing ||
        pick([
          ...(renamings(move, anyFile(), pick(["md", "org"])) as [string, ...string[]]),
          `sed -i 's/line 2 .*/line 2 changed/' ${anyFile()}`,
          "true",
        ]);
      const [id, input, startedAt] = [
        `${turnId} ${steps.length}`,
        { command: `${line}; npm test` },
        Date.now(),
      ];
      steps.push(line);
      const end = await changes.holdUnkept(folder, [], { ...turn, id, input });
      // Git moves nothing that it does not know.
      await run(folder, line).catch(() => undefined);
      if (isTyping && random() < 0.7) {
        await pause(MOMENT);
        if (areMany) typeInMany();
        else type();
        if (random() < 0.3) type();
      }
      await end();
      calls.push({ id, input, startedAt, endedAt: Date.now() });
    };
    for (let left = pick([1, 2, 3]); left > 0; left -= 1) {
      await command();
      if (random() < 0.2) edit();
      if (!isTyping || random() < 0.8) continue;
      await pause(MOMENT);
      type();
      await pause(MOMENT);
    }
    await changes.takeFolderChanges(sessionId, {
      turnId,
      calls,
      baseline: () => baseline,
      names: () => true,
    });

    const open = changes.openChanges(sessionId);
    const isUsers = (file: string) =>
      open.some(({ filePath, userWork }) => filePath === file && userWork === "unclear");
    // The page shows a renamed file once, where it stands now.
    const files = open.flatMap(({ filePath, movedTo }) => (movedTo || isUsers(filePath) ? [] : filePath));
    const options = {
      resolvePath: (file: string) => file,
      discard: async (discarded: readonly string[]) => {
        for (const file of discarded) rmSync(file);
      },
    };
    const before = read();
    const foretold = await changes.rejectChanges(sessionId, files, { ...options, isTrial: true });
    await changes.rejectChanges(sessionId, files, options);
    const isNamed = (file: string) =>
      foretold.some(
        ({ filePath, became, mayHoldTyped }) =>
          filePath === file &&
          (mayHoldTyped ||
            (became !== "removed" && open.some((one) => one.filePath === file && Boolean(one.userWork)))),
      );
    const after = read();
    const left = new Set(after.flatMap(([, text]) => text.split("\n")));
    const lost = before.flatMap(([file, text]) => {
      const gone = text.split("\n").filter((line) => line.startsWith("typed") && !left.has(line));
      return gone.length > 0 && !isNamed(file)
        ? `${gone.length} lines of ${path.relative(folder, file)}`
        : [];
    });
    const mixed = after.flatMap(([file, text]) =>
      strayLines(path.basename(file), text).map((line) => `"${line}" in ${path.relative(folder, file)}`),
    );
    const nameOf = (file: string) => path.basename(file).split(".")[0];
    const mistaken = open.flatMap(({ filePath, movedFrom }) =>
      movedFrom && nameOf(movedFrom) !== nameOf(filePath) ? [`${movedFrom} taken for ${filePath}`] : [],
    );
    const isAsBefore = JSON.stringify(after) === JSON.stringify(found);
    const faults = [...lost, ...mixed, ...mistaken, ...(typed > 0 || isAsBefore ? [] : ["not as before"])];
    steps.push("reject all");
    return faults;
  };
  for (let turn = 0; turn < (areMany ? 3 : 1); turn += 1) {
    const faults = await takeTurn(`t${seed} ${turn}`, random() < (areMany ? 0.6 : 0.85));
    if (faults.length > 0) return [`${seed}: ${[...steps, ...faults].join("\n")}`];
  }
  return [];
}

it("takes no line that only the user has typed, however a turn has renamed the file, and without typing leaves all as before", async () => {
  dataFolderForTest();
  const begun = folderForTest();
  mkdirSync(path.join(begun, "docs"));
  for (const [name, count] of Object.entries({ crew: 2, rota: 17, tide: 6 }))
    writeFileSync(path.join(begun, `docs/${name}.txt`), numberedLines(count, ` of ${name}`));
  await run(
    begun,
    "git init -q; git add .; GIT_COMMITTER_DATE=@$(($(date +%s) - 60)) git -c user.name=A -c user.email=a@b.test commit -qm 1",
  );
  const walks = [
    ...SEEDS.map((seed) => walk(seed, begun)),
    ...SEEDS_OF_REPLACED.map((seed) => walk(seed, begun, { isReplacing: true })),
    ...SEEDS_OF_MANY.map((seed) => walk(seed, begun, { areMany: true })),
  ];
  expect((await Promise.all(walks)).flat()).toEqual([]);
});
