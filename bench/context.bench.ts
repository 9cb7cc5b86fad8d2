import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { bindRuntimePaths } from "../src/main/config/index.ts";
import { createContextServices, writeCompactionMemoryFile } from "../src/main/context/index.ts";
import { appendLearnedConvention, buildLearnedSections } from "../src/main/memory/index.ts";
import { type Figure, median, rounded } from "./figures.ts";

const ROUNDS = 41;
const FOLDERS = 20;
const FILES_OF_A_FOLDER = 200;
const SESSION = "conversation";
const REQUEST = "Please add last month's figures to the report, and keep the layout.";

const context = createContextServices({
  capabilities: { nativeCompaction: true, manualSummarize: true },
  registerLearnedSkill: () => null,
  getRemoteRuntimeEnvSync: () => ({ TOVIX_MEMORY_EMBEDDING: "0" }),
});
/**
 * Alive, not busy and done at once: if a compaction is asked for, the figure holds the work of
 * deciding on it but no wait for a model.
 */
const runner = { isAlive: () => true, isBusy: () => false, compactContext: async () => true };
const compaction = context.createContextCompactionRuntime({
  emitDecision: () => undefined,
  emitNotice: () => undefined,
  findRunner: () => runner,
  isAtRest: () => true,
});

/** What memory and context cost a send, in a workspace of 4,000 files. */
export async function run(): Promise<Figure[]> {
  const root = mkdtempSync(path.join(tmpdir(), "context-bench-"));
  try {
    // Comes before anything is stored, so that the data lands in the temporary folder that is
    // removed at the end.
    bindRuntimePaths({ userData: path.join(root, "data") });
    const workspace = fillWorkspace(path.join(root, "workspace"));
    // Gives the project one convention of its own to read.
    appendLearnedConvention("p", "Prices are always in euros");
    // Measured once, ahead of the sends: they build the sections for the same workspace, and after
    // them this would no longer be a first look.
    const overview = await time(() => buildLearnedSections("p", workspace));
    // 24 characters repeated 45,000 times make 1,080,000 characters.
    const pasted = "Revenue, 收入 and 12.5 %. ".repeat(45_000);
    return rounded(
      [
        { name: "first look at the workspace for its overview, ms", value: overview },
        {
          name: "before a plain send, ms (goal: under 3)",
          value: await usual(() => send(workspace, "fast")),
        },
        { name: "before a send with all memory, ms", value: await usual(() => send(workspace, "grounded")) },
        { name: "after a turn, ms", value: await usual(endTurn) },
        {
          name: "tokens of 1 MB of text, ms",
          value: await usual(() => context.estimateTokensForText(pasted)),
        },
      ],
      2,
    );
  } finally {
    rmSync(root, { recursive: true, force: true });
  }
}

/**
 * 20 folders of 200 empty files each; the files matter by their names and number, not by content.
 */
function fillWorkspace(workspace: string): string {
  for (let folder = 0; folder < FOLDERS; folder += 1) {
    mkdirSync(path.join(workspace, `${folder}`), { recursive: true });
    for (let file = 0; file < FILES_OF_A_FOLDER; file += 1)
      writeFileSync(path.join(workspace, `${folder}`, `${file}.txt`), "");
  }
  return workspace;
}

async function time(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/** Each time after a turn, which changes the summary. */
async function usual(work: () => unknown): Promise<number> {
  const times: number[] = [];
  while (times.length < ROUNDS) {
    // Stands outside the clock. When endTurn is itself the work, it therefore runs twice a round
    // and is timed once.
    endTurn();
    times.push(await time(work));
  }
  return median(times);
}

function endTurn(): void {
  // The clock's reading serves as turn id, so that successive records are told apart.
  context.updateSessionSummaryFromRecord(SESSION, {
    ...{ turnId: `${performance.now()}`, terminal: "turn.completed", engineMessageId: null, fileChanges: [] },
    ...{ user: { text: REQUEST, files: null }, assistantText: REQUEST.repeat(20), meta: {} },
  });
}

/** The calls of a turn's start, in their order. */
async function send(workspace: string, rigor: "fast" | "grounded"): Promise<void> {
  // A fast send gets a memory budget of 0, an empty digest and no conventions. A grounded one
  // builds both and may use 3,000 characters.
  const isThorough = rigor === "grounded";
  // This read counts for its time alone; the next one supplies the summary for the calls below.
  context.readSessionSummary(SESSION);
  const summary = context.readSessionSummary(SESSION);
  buildLearnedSections("p", workspace);
  context.withShortFollowupContext({ userText: REQUEST, engineText: REQUEST, messages: [], summary });
  await context.buildContextMemoryAsync({
    userText: REQUEST,
    sessionSummary: summary,
    project: { id: "p", name: "Reports", path: workspace },
    disabledKinds: context.readMemoryPreferences("p").disabledKinds,
    projectMemory: null,
    workspaceDigest: isThorough ? context.buildWorkspaceDigest(workspace) : "",
    learnedConventions: isThorough ? context.readOwnConventions("p") : "",
    turnPolicy: { rigor, memoryBudget: { maxChars: isThorough ? 3000 : 0 } },
    ...{ includeSessionSummary: true, coldStart: false, shortFollowup: false },
  });
  context.buildProcedureCardContext({ projectId: "p", text: REQUEST, requireExplicitReuse: true });
  await compaction.maybeCompactBeforeTurn(SESSION, runner, { text: REQUEST, model: null }, null);
  writeCompactionMemoryFile(SESSION, "ses_1");
}
