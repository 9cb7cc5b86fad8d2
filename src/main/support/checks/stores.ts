/*
 * Judges whether the stored sessions and long tasks can still be read. A missing file means that
 * nothing was stored yet, which is not damage, and a failure while reading becomes a finding of
 * its own. Session files are tested one by one by faultOf, while the long-task store is opened,
 * counted and closed.
 */
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import path from "node:path";
import { firstUnits, parseJson } from "../../../shared/values/index.ts";
import { errorMessage } from "../../base/index.ts";
import { messageDbPath, opencodeDbPath, sessionsConfigPath, sessionsIndexPath } from "../../config/index.ts";
import { LongTaskStore, whyUnreadable } from "../../store/index.ts";
import { type Finding, skippedBy } from "../finding.ts";

const MOST_COUNTED = 5000;
const MESSAGE_CHARS = 180;

const sessionFiles = () => [sessionsConfigPath(), sessionsIndexPath(), messageDbPath(), opencodeDbPath()];

export async function sessionStoreFinding(files = sessionFiles()): Promise<Finding> {
  try {
    const present = files.filter((file) => existsSync(file));
    if (present.length === 0) return { code: "DIAG_STORE_NEW" };
    const damaged = new Map<string, string>();
    for (const file of present) {
      const fault = await faultOf(file);
      // The loop goes on after the first fault, so that the finding names each damaged file.
      if (fault) damaged.set(path.basename(file), fault);
    }
    if (damaged.size === 0) return { code: "DIAG_STORE_INTACT" };
    const problems = [...damaged].map(([name, fault]) => `${name} ${fault}`).join("；");
    return { code: "DIAG_STORE_DAMAGED", params: { problems, files: [...damaged.keys()].join(", ") } };
  } catch (error) {
    return skippedBy("DIAG_STORE_SKIPPED", error);
  }
}

async function faultOf(file: string): Promise<string | null> {
  if (file.endsWith(".json")) {
    const text = (await readFile(file, "utf8")).trim();
    // An empty file is read as the JSON value null and passes. Only text that does not parse, such
    // as "{", is damage.
    return parseJson(text || "null") === undefined ? "已损坏（JSON 解析失败）" : null;
  }
  const reason = whyUnreadable(file);
  return reason && `无法打开（${reason}）`;
}

export function longTaskFinding(filePath: string): Finding {
  if (!existsSync(filePath)) return { code: "DIAG_JOBS_NONE" };
  let store: LongTaskStore | undefined;
  try {
    store = new LongTaskStore({ filePath });
    const active = store.jobs.listActiveJobs(MOST_COUNTED).length;
    const pendingWakes = store.wakes.listPendingWakes(MOST_COUNTED).length;
    // Pending wakes alone choose the code: 3 active jobs with 0 wakes give DIAG_JOBS_COUNTED.
    return {
      code: pendingWakes > 0 ? "DIAG_JOBS_WAITING" : "DIAG_JOBS_COUNTED",
      params: { active, pendingWakes },
    };
  } catch (error) {
    return {
      code: "DIAG_JOBS_UNREADABLE",
      params: { message: firstUnits(errorMessage(error), MESSAGE_CHARS) },
    };
  } finally {
    // The store is still undefined when its constructor threw.
    store?.close();
  }
}
