/*
 * Builds the task graph store on the session database and the task services on top of it. The
 * tasks exist before the turns, so their events go through a variable that `connectTasks` fills
 * once the event bus is there.
 */
import { AgentTaskGraphStore } from "../../store/index.ts";
import { createTaskServices, createTaskWork, type TaskServices } from "../../tasks/index.ts";
import type { RuntimeEventBus } from "../../turn/index.ts";
import type { Application } from "../application.ts";
import type { ServiceArea } from "./service.ts";
import type { SessionsArea } from "./sessions.ts";

export interface TasksArea {
  readonly tasks: TaskServices;
  readonly agentTaskGraphStore: AgentTaskGraphStore;
  /** The turns stand above the tasks: they hand over here the bus that tasks report on and watch. */
  connectTasks(eventBus: RuntimeEventBus): void;
}

export function wireTasks({
  lifeCycle,
  service,
  sessions,
}: Application & ServiceArea & SessionsArea): TasksArea {
  const graphs = new AgentTaskGraphStore(sessions.stores().db);
  let bus: RuntimeEventBus | undefined;
  // Until `connectTasks` has run, `bus` is undefined and an event is dropped without an error.
  const work = createTaskWork({ sessions, graphs, emitEvent: (...event) => bus?.emit(...event) });
  // A crash leaves agents that nobody ends.
  lifeCycle.when("windowOpen", "agent leases", () => void graphs.expireLeases());
  // Read on each call, so a renewed configuration takes effect without wiring again; without a
  // configuration the result is undefined.
  const readRemoteRegistry = () => service.getRemoteEffectiveConfigSync()?.taskIntelligence;
  const tasks = createTaskServices({ sessions, work, readRemoteRegistry });
  return {
    tasks,
    agentTaskGraphStore: graphs,
    // Sets the bus before adding the observer, so tasks closed by the observer can report their
    // own events.
    connectTasks(eventBus) {
      bus = eventBus;
      eventBus.addObserver(work.closeTasksOfLostTurns);
    },
  };
}
