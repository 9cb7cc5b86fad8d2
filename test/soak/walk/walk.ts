import { expect } from "vitest";
import { seededRandom } from "../../../src/shared/testing/seeded-random.ts";
import {
  makeFolders,
  type RunningApplication,
  removeFolders,
  startApplication,
} from "../../bench/application.ts";
import { type ScriptedGateway, startGateway } from "../../bench/gateway.ts";
import { type KeyStore, lacksKeyStore, startKeyStore } from "../../bench/key-store.ts";
import { SMS_CODE, startService } from "../../bench/service.ts";
import { createSlowGit, type SlowGit } from "../../bench/slow-git.ts";
import { CONTEXT_LIMITS, Summaries } from "./summaries.ts";

export const SLOW = { timeout: 60_000 };

type Service = Awaited<ReturnType<typeof startService>>;

/** What should be there of one request. */
export interface Exchange {
  /** The user's messages. None when a job's end woke the conversation. */
  readonly said: string[];
  /** The line of its answer, as `storedLines` tells it. */
  end: string;
  /** What the model must know, in this order. */
  readonly known: string[];
  /** What it may know: words of attempts that were cut off. */
  readonly perhaps: string[];
}

/** The application with all around it, and what should be there of its conversation. */
export interface Walk {
  readonly gateway: ScriptedGateway;
  readonly service: Service;
  /** Only with one does a sign-in outlive a restart. Without one the user is not signed in. */
  readonly keyStore: KeyStore | null;
  readonly summaries: Summaries;
  readonly git: SlowGit;
  readonly projectId: string;
  readonly workspace: string;
  /** The major numbers of the version that the next start runs, and of the one that the service offers. */
  readonly versions: { installed: number; offered: number };
  app: RunningApplication;
  sessionId: string;
  exchanges: Exchange[];
  /** A conversation is repaired silently once in ten minutes. */
  mayRepair: boolean;
  /** And compacted once in twenty. */
  mayCompact: boolean;
  /** How often the model was asked in earlier conversations. */
  askedBefore: number;
  random(): number;
  word(kind: "ask" | "add" | "answer"): string;
}

/** Leaves the conversation at rest or on its way there, and `exchanges` as it should be then. */
export type Action = (walk: Walk) => Promise<unknown>;

export async function startWalk(seed: number): Promise<Walk> {
  const folders = makeFolders();
  const versions = { installed: 1, offered: 1 };
  const gateway = await startGateway();
  const latest = () => ({ json: { ok: true, version: `${versions.offered}.0.0` } });
  const service = await startService({
    routes: { "GET /api/releases/latest": latest },
  });
  // The account brings no model: another one would begin anew from a shortened history.
  service.accountConfig = service.deviceConfig;
  const keyStore = lacksKeyStore() ? null : await startKeyStore();
  const around = { gateway, service, keyStore, versions, git: createSlowGit(folders.root) };
  const app = await start(around, folders);
  if (keyStore) await signIn({ app });
  const { activeSessionId, activeProjectId, projects } = await app.client("getFullState");
  let words = 0;
  return {
    ...around,
    app,
    summaries: new Summaries(gateway),
    projectId: activeProjectId ?? "",
    workspace: projects[0]?.path ?? "",
    sessionId: activeSessionId ?? "",
    exchanges: [],
    mayRepair: true,
    mayCompact: true,
    askedBefore: 0,
    random: seededRandom(seed),
    word: (kind) => `${kind}-${++words}`,
  };
}

export async function endWalk({ app, gateway, service, keyStore, git }: Walk): Promise<void> {
  git.release();
  await app.stop();
  await Promise.all([gateway.stop(), service.stop(), keyStore?.stop()]);
  removeFolders(app.folders);
}

function start(
  {
    gateway,
    service,
    keyStore,
    git,
    versions,
  }: Pick<Walk, "gateway" | "service" | "keyStore" | "git" | "versions">,
  folders: RunningApplication["folders"],
): Promise<RunningApplication> {
  const env = {
    ...service.env,
    ...keyStore?.env,
    ...git.env,
    TOVIX_APP_VERSION: `${versions.installed}.0.0`,
    LANG: "en_US.UTF-8",
  };
  return startApplication({ folders, gatewayUrl: gateway.url, modelSettings: CONTEXT_LIMITS, env });
}

export async function restart(walk: Walk, end: "kill" | "stop", meanwhile?: () => void): Promise<void> {
  await walk.app[end]();
  meanwhile?.();
  walk.app = await start(walk, walk.app.folders);
  walk.mayRepair = true;
}

export async function reload({ app }: Walk): Promise<void> {
  await app.page.reload();
  await app.page.waitForFunction(() => document.documentElement.dataset.ready === "true");
}

export async function moveToNewConversation(walk: Walk): Promise<void> {
  const created = await walk.app.client("createSession", "Next");
  Object.assign(walk, { sessionId: created.ok && created.session.id, exchanges: [] });
  Object.assign(walk, { mayRepair: true, mayCompact: true, askedBefore: walk.gateway.turns().length });
  await reload(walk);
}

/** After 24 turns a conversation is compacted unasked, and would refuse a rewind or a skill meanwhile. */
export async function leaveLongConversation(walk: Walk): Promise<void> {
  if (walk.gateway.turns().length - walk.askedBefore > 18) await moveToNewConversation(walk);
}

export async function signIn({ app }: Pick<Walk, "app">): Promise<void> {
  expect(await app.client("loginAccountWithSms", "+15550100", SMS_CODE)).toMatchObject({ ok: true });
}

export async function signOut({ app }: Walk): Promise<void> {
  expect(await app.client("logoutAccount")).toEqual({ ok: true });
}
