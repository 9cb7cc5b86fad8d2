/*
 * Builds a turn core on which tests can run the real state methods and event router without the
 * services behind them. `turnCoreFixture` fills one `members` object and wraps it in a proxy that
 * throws on whatever is absent. Services get the same wrapping one level down, and runtimes that
 * tests seldom look at are replaced by `quiet`. Events that the bus accepts gather in the returned
 * array.
 */
import type { SkillUsageAudit } from "../../shared/records/index.ts";
import type { RuntimeEvent } from "../../shared/runtime-events/index.ts";
import { MEDIA_PREVIEW_LABELS } from "../../shared/turn/index.ts";
import { createTurnRuntimeEventRouter, createTurnStateMethods, RuntimeEventBus } from "./events/index.ts";
import type { TurnCore, TurnServices } from "./model/index.ts";

const NO_TASK = { taskRun: null, taskCore: null, taskAdmission: null };

export const NOTHING_LEFT_IN_GIT = {
  stashed: [],
  bringBack: "",
  inConflict: [],
  unfinished: [],
  published: [],
};

export const NO_SKILLS_CALLED_FOR: SkillUsageAudit = {
  schemaVersion: 1,
  mode: "advisory",
  candidateCount: 0,
  candidates: [],
  guideReads: [],
  usedSkillIds: [],
  missingGuideReads: [],
  ok: true,
};

/**
 * Partial on two levels: a test may leave out whole areas, and give just a few members of the ones
 * it names.
 */
type Given<Whole> = { readonly [Area in keyof Whole]?: Partial<Whole[Area]> };

/**
 * A turn core for tests, with real states, events and router. Of all else only what a test gives is there:
 * whatever is used beyond that fails and names itself.
 */
export function turnCoreFixture(
  given: { readonly services?: Given<TurnServices>; readonly core?: Partial<TurnCore> } = {},
): { core: TurnCore; events: RuntimeEvent[] } {
  // The observer keeps filling this same array, so a test also sees events that come after the
  // fixture was made.
  const events: RuntimeEvent[] = [];
  const eventBus = new RuntimeEventBus({ hasWindow: () => false, push: () => undefined });
  eventBus.addObserver((_, accepted) => events.push(...accepted));
  const members: Partial<TurnCore> = {
    services: servicesOf({
      eventBus,
      loopRounds: { run: (work: () => unknown) => work(), isFull: false, giveWay: async () => undefined },
      processJobs: { findUnreportedWork: () => [], findUnfinishedFiles: () => [] },
      mediaPreviewLabels: () => MEDIA_PREVIEW_LABELS.en,
      projectManager: { find: () => null },
      ...given.services,
      tasks: { taskOfTurn: () => NO_TASK, subagentsOf: () => [], ...given.services?.tasks },
    }),
    states: new Map(),
    dispatchRetryTimers: new Map(),
    dispatchInFlight: new Map(),
    principalEpoch: 0,
    isClosed: false,
    dispatchLinearizationGate: { active: false, pending: [] },
    recoveredQueueSessions: new Set(),
    taskRunRuntime: quiet(),
    subagentRuntime: quiet(),
    parentClosures: quiet(),
    contextCompactionRuntime: quiet(),
    _restorePendingTurnsIntoState: () => 0,
  };
  // The proxy is made before the state methods exist. They are then assigned to `members`, its
  // target, so the proxy finds them later. `given.core` comes last and wins over both.
  const core = only<TurnCore>("core", members);
  Object.assign(members, createTurnStateMethods(core), {
    runtimeEventRouter: createTurnRuntimeEventRouter(core),
    ...given.core,
  });
  return { core, events };
}

function servicesOf(given: object): TurnServices {
  const areas = new Map(Object.entries(given));
  return new Proxy({} as TurnServices, {
    get(_, area) {
      // An area that nobody gave becomes an empty one. Reading `services.workspace` therefore
      // works, while `services.workspace.versions` throws with exactly that name.
      const service: unknown = areas.get(String(area));
      return typeof service === "function" ? service : only(`services.${String(area)}`, service ?? {});
    },
  });
}

function only<Whole extends object>(name: string, members: object): Whole {
  return new Proxy(members, {
    get(target, key) {
      const member: unknown = Reflect.get(target, key);
      if (member === undefined && typeof key === "string")
        throw new Error(`${name}.${key} is not part of this test`);
      // Bound to the real object because private fields and the insides of built-ins can't be
      // reached through a proxy.
      return typeof member === "function" ? member.bind(target) : member;
    },
  }) as Whole;
}

/** Takes every call and answers null, as a runtime does that has nothing to tell. */
function quiet<Runtime extends object>(): Runtime {
  // Even `then` is such a function, so the object itself must not be awaited: the promise would
  // never settle.
  return new Proxy({}, { get: () => () => null }) as Runtime;
}
