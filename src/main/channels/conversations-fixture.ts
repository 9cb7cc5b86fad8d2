/*
 * Gives channel tests a bench of real sessions beside a faked engine, faked projects and mocked
 * turns. A test calls open, registers the groups it needs on the returned context, and then uses
 * ask to send requests through the handlers collected there. Runners exist only after run has
 * added them, so a conversation without one is the normal starting state.
 */
import { type Mock, vi } from "vitest";
import type { CallMember, ValueMember } from "../../shared/channels/index.ts";
import { SessionsFixture } from "../sessions/sessions-fixture.ts";
import type { ChannelContext } from "./context.ts";

/** The engine's side of one conversation. */
export interface BenchRunner {
  /**
   * Can be changed during a test; isBusy reads it afresh on each call.
   */
  busy: boolean;
  readonly setPermissionMode: Mock<(mode: string) => true>;
  readonly forgetGrants: Mock<() => void>;
}

/** Real conversations in the workspaces "p" and "q", with an engine and turns that only note what they are asked. */
export class ConversationBench extends SessionsFixture {
  readonly #handlers = new Map<string, (...args: unknown[]) => unknown>();

  /** What the groups under test need beyond this, they are given by the test. */
  open() {
    // Handlers of an earlier open would still hold its sessions and fakes.
    this.#handlers.clear();
    this.projectIds = ["p", "q"];
    const sessions = this.start();
    const runners = new Map<string, BenchRunner>();
    // The functions refer back to this object, so a switchTo, or a test that assigns
    // activeProjectId, shows in the next getActive. undoOnFailure just runs the work and undoes
    // nothing.
    const projects = {
      activeProjectId: "p",
      find: (id: string) => (this.projectIds.includes(id) ? { id, path: this.folder } : null),
      getActive: () => ({ id: projects.activeProjectId }),
      undoOnFailure: (work: () => unknown) => work(),
      switchTo(id: string) {
        projects.activeProjectId = id;
      },
    };
    const pool = {
      has: (id: string) => runners.has(id),
      get: (id: string) => {
        const runner = runners.get(id);
        // The spread makes a copy on each get, so its busy field is a snapshot; isBusy looks at
        // the original instead. The mocks are shared, and calls made on a copy are seen by the
        // test. An unknown id gives undefined.
        return runner && { ...runner, isBusy: () => runner.busy, isAlive: () => true };
      },
      terminateSession: vi.fn((id: string) => runners.delete(id)),
    };
    const turns = {
      isAtWork: () => false,
      isLastRequestAuthoring: vi.fn(() => false),
      withdraw: vi.fn(async () => undefined),
      forgetConversation: vi.fn(),
      forgetRecentEvents: vi.fn(),
      sendUserMessage: vi.fn(async (): Promise<object> => ({ ok: true, turnId: "t", userCommitted: null })),
      completeLocalAssistantTurn: vi.fn(async () => ({ ok: true, turnId: "t", userCommitted: null })),
      retryLastMessage: vi.fn(async () => ({ ok: true, turnId: "t", userCommitted: null })),
    };
    const ensureSessionRunner = vi.fn(async () => ({ runner: null }));
    const channels = {
      handle: (channel: string, handler: (...args: unknown[]) => unknown) =>
        this.#handlers.set(channel, handler),
    };
    const fakes = { shell: { channels }, projects, engine: { pool, ensureSessionRunner }, turns };
    // The cast hides that the fakes cover just part of the context: a group that uses another
    // member finds it undefined at run time. The real sessions are added afterwards.
    const context = { ...(fakes as unknown as ChannelContext), sessions, getWindow: () => null };
    // Registers an engine side for the conversation and returns the original, on which a test can
    // change busy. A second call for the same id replaces the first.
    const run = (sessionId: string, busy = false): BenchRunner => {
      const runner: BenchRunner = {
        busy,
        setPermissionMode: vi.fn(() => true as const),
        forgetGrants: vi.fn(),
      };
      runners.set(sessionId, runner);
      return runner;
    };
    return { context, sessions, projects, pool, turns, ensureSessionRunner, run };
  }

  /** Calls a channel as the page does. */
  async ask<Args extends unknown[], Answer>(
    { channel, ...member }: CallMember<Args, Answer> | ValueMember<Answer>,
    ...args: Args
  ): Promise<Answer> {
    // A member without pack takes no arguments, so its handler is called with none.
    const packed = "pack" in member ? member.pack(...args) : [];
    // A channel that nobody registered answers undefined instead of failing.
    return (await this.#handlers.get(channel)?.(...packed)) as Answer;
  }
}
