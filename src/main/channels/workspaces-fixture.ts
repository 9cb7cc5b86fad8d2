import { mkdirSync, rmSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, vi } from "vitest";
import type { CallMember } from "../../shared/channels/index.ts";
import { folderForTest } from "../../shared/testing/folders.ts";
import { FileStagingManager } from "../files/index.ts";
import { ProjectManager } from "../projects/index.ts";
import { SessionManager } from "../sessions/index.ts";
import { FileVerdicts, NOTHING_UNSENT, TurnFileChanges } from "../workspace/index.ts";
import type { FileChannelContext } from "./files.ts";
import type { WorkspaceChannelContext } from "./workspaces.ts";

/**
 * The real managers over a data folder of their own, without window and engine: what the dialogs and the clipboard
 * answer is set by the test.
 */
export class ChannelBench {
  folder = "";
  /**
   * Null plays a dialog that the user closes. The value outlives a test, as do the clipboard,
   * `busy` and the recorded lists: only folder, handlers and context are renewed.
   */
  chosen: string[] | null = null;
  clipboard = { text: "", filePaths: [] as string[] };
  /** Conversations with a turn that runs. */
  readonly busy = new Set<string>();
  /**
   * In order of the calls, each path with its verb in front, as in `reveal /a/b`.
   */
  readonly opened: string[] = [];
  /**
   * Ids of the conversations whose runner was ended, in order.
   */
  readonly ended: string[] = [];
  /** What a command is said to have moved outside of the workspace, as it ends. */
  readonly movedOutside: { file: string; before: undefined; movedTo: string }[] = [];
  #handlers = new Map<string, (...args: unknown[]) => unknown>();
  #context: (FileChannelContext & WorkspaceChannelContext) | null = null;

  /**
   * Registers vitest hooks, so a bench is created at the top level of a test file and not inside a
   * test.
   */
  constructor(register: (context: FileChannelContext & WorkspaceChannelContext) => void) {
    beforeEach(() => {
      this.folder = folderForTest();
      // Set before the context is created, so that whatever reads it during the setup finds the
      // folder of this test.
      vi.stubEnv("TOVIX_USER_DATA_DIR", path.join(this.folder, "data"));
      // A handler of the previous test would still hold that test's context, whose sessions are
      // closed.
      this.#handlers = new Map();
      this.#context = this.#createContext();
      register(this.#context);
    });
    afterEach(() => {
      this.#context?.sessions.close();
      vi.unstubAllEnvs();
    });
  }

  get context(): FileChannelContext & WorkspaceChannelContext {
    if (!this.#context) throw new Error("There is a context only while a test runs.");
    return this.#context;
  }

  /** Calls a channel as the page does. */
  async ask<Args extends unknown[], Answer>(
    { channel, pack }: CallMember<Args, Answer>,
    ...args: Args
  ): Promise<Answer> {
    const handler = this.#handlers.get(channel);
    if (!handler) throw new Error(`${channel} is not served`);
    // `pack` turns the page's arguments into those the handler takes. The await lets plain and
    // asynchronous handlers be asked alike.
    return (await handler(...pack(...args))) as Answer;
  }

  /**
   * A folder that is there already is no error, so a test may ask for the same name twice.
   */
  newFolder(name: string): string {
    const folder = path.join(this.folder, name);
    mkdirSync(folder, { recursive: true });
    return folder;
  }

  #createContext(): FileChannelContext & WorkspaceChannelContext {
    const projects = new ProjectManager({
      defaultPath: this.newFolder("first"),
      readWorkspaceAppRuntime: () => null,
    });
    projects.load();
    // Built on the loaded projects, which it shares with the rest of the context.
    const sessions = new SessionManager({
      projects,
      leftovers: {
        clearSessionSummary: () => undefined,
        forgetLessons: () => undefined,
        deleteWorldBookCheckpointsForSession: () => 0,
      },
      resolveOwnerScope: () => "profile:device:test",
      currentSnapshot: () => null,
    });
    sessions.load();
    const neighbours = {
      shell: {
        channels: {
          // A second registration of a channel replaces the first without notice.
          handle: (channel: string, handler: (...args: unknown[]) => unknown) =>
            this.#handlers.set(channel, handler),
        },
        dialogs: { open: async () => this.chosen },
        clipboard: { read: async () => ({ formats: [], html: "", ...this.clipboard }) },
        system: {
          openPath: async (target: string) => void this.opened.push(`open ${target}`),
          revealPath: async (target: string) => void this.opened.push(`reveal ${target}`),
          trash: async (...targets: string[]) => {
            // Without `recursive` this throws on a folder, and without `force` on a missing path,
            // so only existing files can be trashed here.
            for (const target of targets) rmSync(target);
          },
        },
      },
      engine: {
        pool: { terminateSession: (id: string) => void this.ended.push(id) },
        ensureSessionRunner: async () => ({}),
      },
      turns: {
        busyConversations: () => [...this.busy],
        forgetConversation: () => undefined,
      },
    } as unknown as Pick<FileChannelContext, "shell" | "engine" | "turns">;
    return {
      ...neighbours,
      projects,
      sessions,
      getWindow: () => null,
      staging: new FileStagingManager(path.join(this.folder, "staging")),
      fileChanges: new TurnFileChanges({
        // Goes from the conversation to its project and on to the folder; if either is unknown,
        // the answer is null.
        workspaceFolder: (id) => projects.find(sessions.findById(id)?.projectId)?.path ?? null,
        requestBehind: (_sessionId, turnId) => turnId,
        push: () => undefined,
        versions: {
          whenUnchanging: async () => undefined,
          // Gives back the function that ends the hold. `movedOutside` is read only when that
          // runs, so a test can still fill it while the hold lasts.
          holdUnkept: async (_folder, _places, _turn, watch) => async () => {
            await watch?.noteOutside?.(this.movedOutside);
            return "";
          },
          findUnsent: async () => NOTHING_UNSENT,
          // From here on the answers are mostly empty or false: no file counts as held, touched or
          // lost.
          committedSince: async () => null,
          hasTakenOut: async () => false,
          writtenTimes: async () => new Map(),
          findAtStake: async () => new Set(),
          takeStagedBack: async () => new Set<string>(),
          takeOthersWork: async () => undefined,
          findOnlyMade: async () => new Set<string>(),
          baselineOf: () => null,
          committed: async () => [],
          settled: async () => [],
          findAside: async () => new Map(),
          putAside: async () => [],
          takeRestStagedBack: async () => [],
          findOpenInGit: async () => new Map(),
          heldByGit: async () => [],
          findCopies: async () => new Set(),
          findOutside: async () => new Map(),
          noteAccepted: async () => undefined,
          touchedSince: async () => [],
          ignoredLostSince: async () => [],
          ignoredChangedSince: async () => [],
          readFiles: async () => new Map(),
          history: async () => ({ ok: true, mode: "git", versions: [] }),
          keepBeside: async () => false,
          keepReplaced: async () => undefined,
          baselineAt: async () => null,
          describeLossSince: async () => "",
          saveBesideJobs: async () => undefined,
          savedSince: () => new Map(),
          newFilesIn: () => new Map(),
          nextNameOf: () => undefined,
        },
        ownFiles: {
          // No file belongs to a job here, so `withoutJobs` hands its list back unchanged.
          findJobs: () => [],
          madeByJobs: () => () => false,
          note: () => undefined,
          noteWork: () => undefined,
          workIn: () => () => false,
          withoutJobs: (files) => files,
        },
      }),
      fileVerdicts: new FileVerdicts(),
      inspectLocalMediaPath: () => ({ ok: false, error: "NOT_FOUND" }),
      workspaceVersionService: null,
    };
  }
}
