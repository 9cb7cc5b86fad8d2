import type { Db } from "../db/index.ts";
import { ParentClosureRecoveryStore } from "./parent-closure-recoveries.ts";
import { TaskContextRegistryStore } from "./task-context-registry.ts";
import { TaskLifecycleStore } from "./task-lifecycles.ts";
import { TaskResultStore } from "./task-results.ts";

/** What is known of the task that a turn serves. All four keep one row for each turn, under its owner. */
export interface TaskStores {
  readonly results: TaskResultStore;
  readonly lifecycles: TaskLifecycleStore;
  readonly contexts: TaskContextRegistryStore;
  readonly recoveries: ParentClosureRecoveryStore;
}

export function createTaskStores(db: Db): TaskStores {
  return {
    results: new TaskResultStore(db),
    lifecycles: new TaskLifecycleStore(db),
    contexts: new TaskContextRegistryStore(db),
    recoveries: new ParentClosureRecoveryStore(db),
  };
}
