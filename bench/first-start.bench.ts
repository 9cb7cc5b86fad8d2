import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { setTimeout as pause } from "node:timers/promises";
import { bindRuntimePaths, defaultWorkspacePath } from "../src/main/config/index.ts";
import { ProjectManager } from "../src/main/projects/index.ts";
import { SessionManager } from "../src/main/sessions/index.ts";

const CONVERSATIONS = 1000;

/** The first start on an earlier version's data folder: its conversations are files that move into the database. */
export async function run(): Promise<{ name: string; value: number }[]> {
  const folder = mkdtempSync(path.join(tmpdir(), "bench-start-"));
  bindRuntimePaths({ userData: path.join(folder, "data"), home: folder, documents: folder });
  const projects = new ProjectManager({
    defaultPath: defaultWorkspacePath(),
    readWorkspaceAppRuntime: () => null,
  });
  projects.load();
  writeConversations(path.join(folder, "data"), projects.getActive()?.id ?? "");
  const start = () => {
    const sessions = new SessionManager({
      projects,
      leftovers: { clearSessionSummary: () => undefined, deleteWorldBookCheckpointsForSession: () => 0 },
      resolveOwnerScope: () => "device_bench",
      currentSnapshot: () => null,
    });
    const before = performance.now();
    sessions.load();
    return { sessions, ms: performance.now() - before };
  };
  const first = start();
  try {
    const imported = new Promise((resolve) =>
      first.sessions.setProgressNotifier(({ phase }) => phase === "done" && resolve(null)),
    );
    const delay = monitorEventLoopDelay({ resolution: 5 });
    delay.enable();
    const before = performance.now();
    await Promise.race([imported, pause(120_000)]);
    const importMs = performance.now() - before;
    delay.disable();
    first.sessions.saveImmediate();
    first.sessions.close();
    const second = start();
    second.sessions.close();
    return [
      { name: `first load of ${CONVERSATIONS} conversations, ms`, value: first.ms },
      { name: "their import in the background, with the 5 s before it, ms", value: importMs },
      { name: "longest pause of the main loop meanwhile, ms (goal: under 50)", value: delay.max / 1e6 },
      { name: "second load, ms", value: second.ms },
    ].map(({ name, value }) => ({ name, value: Number(value.toFixed(1)) }));
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

function writeConversations(data: string, projectId: string): void {
  const transcripts = path.join(data, "session-messages");
  mkdirSync(transcripts, { recursive: true });
  const time = "2025-01-01T00:00:00.000Z";
  const sessions = Array.from({ length: CONVERSATIONS }, (_, index) => {
    const id = `conversation-${index}`;
    const messages = Array.from({ length: 20 }, (_, at) => ({
      id: `${id}-${at}`,
      role: at % 2 ? "assistant" : "user",
      content: `${index}.${at} ${"some words ".repeat(40)}`,
      timestamp: time,
    }));
    writeFileSync(path.join(transcripts, `${id}.json`), JSON.stringify({ messages }));
    return {
      id,
      projectId,
      title: `Conversation ${index}`,
      createdAt: time,
      updatedAt: time,
      messageCount: 20,
    };
  });
  writeFileSync(
    path.join(data, "sessions-index.json"),
    JSON.stringify({ sessions: { [projectId]: sessions } }),
  );
}
