/*
 * Plays the main process for the composer's tests. Loading the module puts one function on
 * `globalThis.fakeMain`, which must exist by then, and that function answers calls by the name of
 * the member. An answer in `main.answers` goes before the default of the same name. The permission
 * answers share two variables, so what one call changes shows in the next.
 */
import type { AssistantClient, StagedFile } from "../../../shared/channels/index.ts";

/**
 * With `never` as parameters, functions of any parameter types fit; the price is the cast where
 * they are called.
 */
type Answer = (...values: never[]) => unknown;
type Member = keyof AssistantClient;

/** What the main process of a composer's test answers. A test may add answers. */
export const main: { answers: Partial<Record<Member, Answer>> } = { answers: {} };

export function staged(name: string, more: Partial<StagedFile> = {}): StagedFile {
  // Goes by the ending and its case: "a.png" is an image, "a.PNG" and "a.jpeg" are not.
  const isImage = /\.(png|jpg)$/.test(name);
  const path = `/staging/${name}`;
  // The name is also the id, so staging one name twice gives equal ids. `more` comes last and can
  // override each field, but `path` still follows the `name` argument.
  return { id: name, name, path, type: "", size: 1, mtimeMs: 0, contentHash: null, isImage, ...more };
}

const modes = [
  { id: "plan", label: "Plan", description: "" },
  { id: "ask", label: "Ask", description: "" },
  { id: "full", label: "Auto", description: "" },
];
let chosenMode: string | null = null;
let hasGrants = false;
/**
 * A function, so that each call reads the variables afresh. With nothing chosen the effective mode
 * is "ask" and `inherited` is true; after "full" is chosen, it is "full" and false.
 */
const permission = () => ({
  ok: true,
  sessionId: "a",
  modes,
  modeId: chosenMode,
  effectiveModeId: chosenMode ?? "ask",
  inherited: chosenMode === null,
  globalModeId: "ask",
  hasGrants,
});

const PIXEL =
  "data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 4 4'%3E%3Crect width='4' height='4' fill='%23c96'/%3E%3C/svg%3E";

const answers: Partial<Record<Member, Answer>> = {
  getLocale: () => ({ ok: true, locale: "en" }),
  setLocale: () => ({ ok: true }),
  getFeatureFlags: () => ({ steer: true }),
  getSessionPermission: permission,
  setSessionPermission: (_id: string, modeId: string) => {
    // "inherit" is no mode of its own but clears the choice. Other ids are stored without a look
    // at `modes`.
    chosenMode = modeId === "inherit" ? null : modeId;
    return permission();
  },
  respondPermission: () => {
    hasGrants = true;
    return { ok: true };
  },
  withdrawPermissions: () => {
    hasGrants = false;
    return permission();
  },
  sendMessage: () => ({ ok: true, turnId: "t1" }),
  interruptAndSend: () => ({ ok: true, queued: true, queueLength: 1, priority: true }),
  steerMessage: () => ({ ok: true, steered: true }),
  interrupt: () => ({ ok: true }),
  cancelQueuedMessage: () => ({ ok: true }),
  respondUserQuestion: () => ({ ok: true }),
  // The 7 is the length of "/review", and the blank behind it stays: "/review a.ts" becomes
  // "Review a.ts".
  expandCommand: (_id: string, text: string) => ({
    ok: true,
    expanded: text.startsWith("/review") ? { name: "review", prompt: `Review${text.slice(7)}` } : null,
  }),
  listCommands: () => ({
    ok: true,
    commands: [
      { name: "review", description: "Look for mistakes in what has changed", argHint: "" },
      { name: "report", description: "", argHint: "" },
      { name: "plan", description: "Write a plan before anything is done", argHint: "" },
    ],
  }),
  // Matches by case and ignores the root; an empty query finds all the files.
  searchFiles: (_root: string, query: string) => ({
    ok: true,
    files: ["notes/plan.md", "sales q3.xlsx", "报告.docx", "art/card-mira_2.pdf", "温晚头像.png"]
      .filter((relPath) => relPath.includes(query))
      .map((relPath) => ({ relPath })),
  }),
  // Only a file whose name starts with "on-disk" has a path; others get an empty string.
  getPathForFile: (file: File) => (file.name.startsWith("on-disk") ? `/home/${file.name}` : ""),
  stageFile: (_path: string, name: string) => ({ ok: true, file: staged(name) }),
  pasteFile: (_bytes: Uint8Array, name: string) => ({ ok: true, file: staged(name) }),
  keepDraftFiles: () => ({ ok: true }),
  pasteClipboardFiles: () => ({ ok: true, files: [], errors: [], empty: true }),
  getFileThumbnail: () => ({ ok: true, dataUrl: PIXEL }),
  getImageDimensions: () => ({ ok: true, width: 4, height: 4 }),
};

// Looked up at each call, so a test may change its answers midway. A name without any answer gives
// undefined.
globalThis.fakeMain.answer = (member, values) => {
  const answer = main.answers[member as Member] ?? answers[member as Member];
  return answer?.(...(values as never[]));
};
