/*
 * Stands in for the main process: it keeps workspaces and conversations in main.state and installs
 * a client that works on them as a global when the module is loaded. A call to the client is
 * logged in main.calls, then answered by the test's own answer if there is one, or else by the
 * defaults here. The defaults change main.state in place, so later calls see the effect of earlier
 * ones.
 */
import type { AssistantClient, FullState } from "../../../shared/channels/index.ts";
import { aSessionSummary } from "../../../shared/records/records-fixture.ts";

type State = Pick<FullState, "activeProjectId" | "activeSessionId" | "projects">;
type Answers = Partial<Record<keyof AssistantClient, (...values: string[]) => unknown>>;

const session = (id: string, title: string, messageCount: number, updatedAt = "2026-01-01T00:00:00Z") =>
  aSessionSummary({ id, title, messageCount, updatedAt, createdAt: updatedAt });

/** What the main process of a tree's test holds. A test may change it, and add answers. */
export const main: { state: State; answers: Answers; calls: unknown[][] } = {
  calls: [],
  state: {
    activeProjectId: "review",
    activeSessionId: "revenue",
    projects: [
      {
        id: "review",
        name: "Quarterly review",
        path: "/home/review",
        sessions: [
          session("slides", "Slides for the board", 6, "2026-01-03T00:00:00Z"),
          session("revenue", "Revenue by region, Q3", 14, "2026-01-05T00:00:00Z"),
          session("risks", "供应商合同风险对比", 325, "2026-01-04T00:00:00Z"),
          session("empty", "Clean up the customer list", 0),
        ],
      },
      {
        id: "thesis",
        name: "Thesis",
        path: "/home/thesis",
        sessions: [
          session("pumps", "Literature on heat pumps", 41, "2026-01-02T00:00:00Z"),
          session("chapter", "Chapter 3, second draft, with the long title that nobody has shortened", 8),
        ],
      },
      { id: "house", name: "Household", path: "/home/house", sessions: [] },
    ],
  },
  answers: {},
};

/**
 * Searches all workspaces; an unknown or absent id gives undefined, which the answers below
 * tolerate.
 */
const find = (id?: string) => main.state.projects.flatMap((one) => one.sessions).find((one) => one.id === id);

const answers: Answers = {
  getLocale: () => ({ ok: true, locale: "en" }),
  setLocale: () => ({ ok: true }),
  switchSession: (id) => {
    main.state.activeSessionId = id ?? null;
    return { ok: true, sessionId: id };
  },
  getSessionConversation: (id) => ({ ok: true, conversation: [], total: find(id)?.messageCount }),
  renameSession(id, title = "") {
    const found = find(id);
    if (found) found.title = title;
    return { ok: true };
  },
  renameProject(id, name = "") {
    const found = main.state.projects.find((project) => project.id === id);
    if (found) found.name = name;
    return { ok: true };
  },
  // The id is "new" each time. An unknown workspace stores nothing, yet the answer is still ok.
  createSession(title = "", projectId = "") {
    const created = session("new", title, 0, "2026-02-01T00:00:00Z");
    main.state.projects.find(({ id }) => id === projectId)?.sessions.unshift(created);
    return { ok: true, session: { id: "new", title, projectId } };
  },
  deleteSession(id) {
    for (const project of main.state.projects)
      project.sessions = project.sessions.filter((one) => one.id !== id);
    return { ok: true };
  },
  // An id missing from ids has index -1 and sorts first: with thesis and review given in that
  // order, the result is house, thesis, review. The state is handed out itself, not as a copy.
  reorderProjects(ids = "") {
    main.state.projects.sort((left, right) => ids.indexOf(left.id) - ids.indexOf(right.id));
    return { ok: true, state: main.state };
  },
  removeProject(id) {
    main.state.projects = main.state.projects.filter((project) => project.id !== id);
    return { ok: true };
  },
};

/** By conversation, who speaks there; the assistant itself in all others. */
export const speakers: Record<string, string> = {};

const characterWorlds = {
  getSessionCharacterBinding: async (id: string) => ({
    ok: true,
    binding: { mode: speakers[id] ? "character" : "native" },
  }),
};

const client = new Proxy(
  {},
  {
    // Any name yields a function, so a call without an answer resolves to undefined instead of
    // throwing. Answers are looked up at the time of the call, which lets a test add one late.
    // characterWorlds is passed through, and its calls are not logged.
    get: (_target, name: keyof AssistantClient) =>
      name === "characterWorlds"
        ? characterWorlds
        : async (...values: string[]) => {
            main.calls.push([name, ...values]);
            return (main.answers[name] ?? answers[name])?.(...values);
          },
  },
);
globalThis.assistantClient = client as AssistantClient;
