import { mkdirSync, mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, vi } from "vitest";
import { opencodeDbPath, resolveOpencodeCommand } from "../../src/main/config/index.ts";
import { buildAgentSpawnEnv, buildSharedBaseConfig } from "../../src/main/runtime/config/index.ts";
import { engineConfigServices } from "../../src/main/runtime/config/services-fixture.ts";
import type { RuntimeDraft } from "../../src/main/runtime/events/index.ts";
import {
  OpencodeAgentSession,
  type RunnerDonePayload,
  type RunnerSpawnOptions,
  type RunnerTiming,
  readRunnerTiming,
} from "../../src/main/runtime/runner/index.ts";
import { getSharedServer, resetSharedServer } from "../../src/main/runtime/server/index.ts";
import { type EngineSessionView, OpencodeServerManager } from "../../src/main/runtime/view/index.ts";
import { type ScriptedGateway, startGateway } from "../bench/gateway.ts";
import { type EngineProxy, startEngineProxy } from "./engine-proxy.ts";

/** The engine host with the real engine, the scripted gateway, and a proxy between host and engine. */
export interface EngineBench {
  readonly gateway: ScriptedGateway;
  readonly proxy: EngineProxy;
  /** A folder of that name; made when it is not there. */
  folder(name: string): string;
  /** Opens a conversation; its folder is made when it isn't there. */
  open(id: string, options?: ConversationOptions): Conversation;
  stop(): Promise<void>;
}

export interface ConversationOptions {
  readonly folder?: string;
  readonly timing?: Partial<RunnerTiming>;
  readonly spawn?: Partial<RunnerSpawnOptions>;
}

export interface Conversation {
  readonly runner: OpencodeAgentSession;
  readonly cwd: string;
  readonly drafts: RuntimeDraft[];
  /** How the turns ended, in order: what was reported, or the failure's text. */
  readonly ends: (RunnerDonePayload | string)[];
  readonly resumeIds: string[];
  /** The engine views so far; the last one is in use. */
  readonly views: EngineSessionView[];
  /** Sends a message, and expects the runner to take it. */
  send(text: string): void;
  /** Sends a message once the runner is free, and answers how its turn ended. */
  ask(text: string): Promise<RunnerDonePayload | string>;
  /** Completes with the end of the turn that runs. */
  end(): Promise<RunnerDonePayload | string>;
  free(): Promise<void>;
  /** The draft of that type; waits for one that has not come yet. */
  draft<Type extends RuntimeDraft["type"]>(type: Type): Promise<Extract<RuntimeDraft, { type: Type }>>;
  /** The answer as it was streamed. */
  streamed(): string;
}

/** Stands before a later prompt that goes to an empty engine session. */
export const HISTORY = "What was said before. ";

/** Short enough for tests; what a test doesn't provoke keeps its usual length. */
const QUICK: Partial<RunnerTiming> = {
  IDLE_SETTLE_MS: 150,
  IDLE_STATUS_PROBE_MS: 500,
  DISPATCH_FAILURE_GRACE_MS: 700,
  TRANSIENT_FAILURE_RECOVERY_POLL_MS: 200,
};

const until = <Result>(read: () => Result, timeout = 60_000) => vi.waitFor(read, { timeout, interval: 10 });

export async function startEngineBench(): Promise<EngineBench> {
  const root = realpathSync(mkdtempSync(path.join(tmpdir(), "tovix-engine-")));
  const folder = (name: string) => {
    mkdirSync(path.join(root, name), { recursive: true });
    return path.join(root, name);
  };
  vi.stubEnv("TOVIX_USER_DATA_DIR", folder("data"));
  vi.stubEnv("TOVIX_HOME", folder("home"));
  vi.stubEnv("HOME", folder("home"));
  vi.stubEnv("XDG_CONFIG_HOME", undefined);

  const engine = resolveOpencodeCommand();
  if (!engine) throw new Error("There is no engine to test with.");
  const [gateway, proxy] = await Promise.all([startGateway(), startEngineProxy(engine, root)]);
  const tovixEnv = { TOVIX_API_BASE_URL: gateway.url, TOVIX_API_KEY: "secret", TOVIX_MODEL: "chat-model" };
  const config = buildSharedBaseConfig({ tovixEnv, basePrompt: "You help." }, engineConfigServices);
  if (!config.ok) throw new Error(config.reason);
  const env = buildAgentSpawnEnv(engineConfigServices, tovixEnv);
  const conversations: Conversation[] = [];

  return {
    gateway,
    proxy,
    folder,
    open(id, { folder: name = "workspace", timing, spawn } = {}) {
      const conversation = openConversation(id, folder(name), {
        ...readRunnerTiming({}),
        ...QUICK,
        ...timing,
      });
      conversation.runner.ensureProcess(
        conversation.cwd,
        {
          agentCommand: proxy.command,
          permissionMode: "full",
          opencodeConfig: config.configContent,
          model: { ...config.model },
          buildEnv: () => env,
          dataDir: opencodeDbPath(),
          ...spawn,
        },
        { lazy: true },
      );
      conversations.push(conversation);
      return conversation;
    },
    async stop() {
      for (const { runner } of conversations) runner.terminate();
      await resetSharedServer();
      await Promise.all([gateway.stop(), proxy.stop()]);
      vi.unstubAllEnvs();
      rmSync(root, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
    },
  };
}

function openConversation(id: string, cwd: string, timing: RunnerTiming): Conversation {
  const drafts: RuntimeDraft[] = [];
  const ends: (RunnerDonePayload | string)[] = [];
  const resumeIds: string[] = [];
  const views: EngineSessionView[] = [];
  const runner = new OpencodeAgentSession(id, {
    createServer(options) {
      const view = new OpencodeServerManager(options, {
        getSharedServer,
        usage: { recordModelUsage: () => undefined, flush: async () => undefined },
        prompt: {
          resolveLiveFilePath: (attachment) => attachment.path ?? "",
          isArchiveFilePath: () => false,
        },
        activePresetFilePartMimes: () => [],
        stageLargeInputText: ({ text }) => ({ staged: false, text }),
      });
      views.push(view);
      return view;
    },
    compactionMemory: {
      markSessionCompacted: () => undefined,
      markSessionCompactionFailed: () => undefined,
      writeCompactionMemoryFile: () => "",
    },
    runtimeIdentity: {
      grantOpencodeRuntimeIdentity: () => "",
      revokeOpencodeRuntimeIdentity: () => false,
    },
    hooks: { observe: () => undefined },
    timing,
  });
  runner.bindOrchestrator({
    ingest: (_id, more) => drafts.push(...more),
    notifyRunnerDone: (_id, payload) => ends.push(payload),
    notifyRunnerError: (_id, message) => ends.push(message),
    isTurnKept: () => false,
    textForEmptyEngineSession: (_id, text) => (ends.length > 0 ? `${HISTORY}${text}` : text),
  });
  runner.on("agent-resume-id", (engineSessionId) => resumeIds.push(engineSessionId));

  let expectedEnds = 0;
  const conversation: Conversation = {
    runner,
    cwd,
    drafts,
    ends,
    resumeIds,
    views,
    send(text) {
      expect(runner.sendUserMessage(text)).toBe(true);
      expectedEnds = ends.length + 1;
    },
    async ask(text) {
      await conversation.free();
      conversation.send(text);
      return conversation.end();
    },
    end: () =>
      until(() => {
        const end = ends[expectedEnds - 1];
        if (end === undefined) throw new Error("The turn has not ended.");
        return end;
      }),
    free: () => until(() => expect(runner.isBusy()).toBe(false)),
    draft: (type) =>
      until(() => {
        const found = drafts.find((draft) => draft.type === type);
        if (!found) throw new Error(`There is no ${type} yet.`);
        return found as never;
      }),
    streamed: () =>
      drafts.map((draft) => (draft.type === "assistant.delta" ? draft.payload.text : "")).join(""),
  };
  return conversation;
}
