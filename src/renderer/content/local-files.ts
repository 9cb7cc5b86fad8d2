import type { IpcResult } from "../../shared/channels/index.ts";
import { client, showToast, t } from "../base/index.ts";

type Shown = IpcResult<{ path: string }>;

const FAILURES: Record<string, string> = {
  NOT_FOUND: "file.revealNotFound",
  INVALID_PATH: "file.revealInvalidPath",
  NO_PROGRAM: "file.noProgram",
};

async function show(path: string, ask: () => Promise<Shown>): Promise<Shown> {
  if (!path) return { ok: false, error: "INVALID_PATH" };
  try {
    const answer = await ask();
    if (!answer.ok) showToast(t(FAILURES[answer.error] ?? "file.revealFailed"), "warning");
    return answer;
  } catch (error) {
    console.error("[files] a file could not be shown:", error);
    showToast(t("file.revealFailed"), "warning");
    return { ok: false, error: "FAILED" };
  }
}

/** Opens a file with the system's program for it. Tells the person when that fails. */
export const openLocalFile = (path: string, sessionId = ""): Promise<Shown> =>
  show(path, () => client.openLocalFile(path, sessionId));

/** Shows a file in its folder. Tells the person when that fails. */
export const revealLocalFileInFolder = (path: string, sessionId = ""): Promise<Shown> =>
  show(path, () => client.revealInFolder(path, sessionId));

/** The end of a turn may tell of a thousand files, one after another. */
const TOGETHER_MS = 50;
let together: { readonly paths: Set<string>; readonly kept: Promise<readonly string[]> } | null = null;

/** Whether conversations show only its name, until the user opens it. */
export async function isKeptPrivate(path: string): Promise<boolean> {
  if (!path) return false;
  together ??= askTogether();
  together.paths.add(path);
  return (await together.kept).includes(path);
}

function askTogether() {
  const paths = new Set<string>();
  const ask = async () => {
    await new Promise((resolve) => setTimeout(resolve, TOGETHER_MS));
    together = null;
    const answer = await client.findKeptPrivate([...paths]).catch(() => null);
    return (answer?.ok && answer.paths) || [];
  };
  return { paths, kept: ask() };
}
