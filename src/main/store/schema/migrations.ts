import type { Migration } from "../db/index.ts";
import { migrateMessages } from "./0001-messages.ts";
import { migrateTurnInputsAndRuntimeEvents } from "./0002-turn-inputs-and-runtime-events.ts";
import { migrateCharacterWorlds } from "./0003-character-worlds.ts";
import { migrateCharacterOriginalHash } from "./0004-character-original-hash.ts";
import { migrateTurnDispatch } from "./0005-turn-dispatch.ts";
import { migrateTurnInputOwners } from "./0006-turn-input-owners.ts";
import { migratePhoneCommandDevices } from "./0007-phone-command-devices.ts";
import { migrateWorldBookSchema } from "./0008-world-book-revisions.ts";
import { migrateCharacterBookPin } from "./0009-character-book-pin.ts";
import { migrateWorldBookCheckpointSchema } from "./0010-world-book-checkpoints.ts";
import { migratePersonaSchema } from "./0011-persona-revisions.ts";
import { migratePersonaPin } from "./0012-persona-pin.ts";
import { migrateMultiBookBindings } from "./0013-session-book-bindings.ts";
import { migrateCharacterWorldsRuntimeSchema } from "./0014-scenes.ts";
import { migrateCharacterWorldsExperienceSchema } from "./0015-receipts-and-previews.ts";
import { migrateAgentTaskGraphSchema } from "./0016-agent-task-graphs.ts";
import { migrateRuntimeCheckpointSchema } from "./0017-runtime-checkpoints.ts";
import { migratePublicHookSchema } from "./0018-hook-executions.ts";
import { migrateMessageRecoveryIndex } from "./0019-message-turn-index.ts";
import { migrateRuntimeEventCompactionIndex } from "./0020-event-compaction-index.ts";
import { migrateTaskCoreSchema } from "./0021-task-core.ts";
import { migrateTaskLifecycleSchema } from "./0022-task-lifecycles.ts";
import { migrateTaskContextRegistrySchema } from "./0023-task-context.ts";
import { migrateParentClosureSchema } from "./0024-parent-closures.ts";
import { migrateFirstAttempts } from "./0025-first-attempts.ts";
import { migrateSceneColumns } from "./0026-scene-columns.ts";
import { migrateSupersededMessages } from "./0027-superseded-messages.ts";

/**
 * Every step of the message database. A step's place is its version, so the list only grows at its end: a
 * step that has shipped is never edited, moved or removed.
 */
export const MIGRATIONS: readonly Migration[] = [
  migrateMessages,
  migrateTurnInputsAndRuntimeEvents,
  migrateCharacterWorlds,
  migrateCharacterOriginalHash,
  migrateTurnDispatch,
  migrateTurnInputOwners,
  migratePhoneCommandDevices,
  migrateWorldBookSchema,
  migrateCharacterBookPin,
  migrateWorldBookCheckpointSchema,
  migratePersonaSchema,
  migratePersonaPin,
  migrateMultiBookBindings,
  migrateCharacterWorldsRuntimeSchema,
  migrateCharacterWorldsExperienceSchema,
  migrateAgentTaskGraphSchema,
  migrateRuntimeCheckpointSchema,
  migratePublicHookSchema,
  migrateMessageRecoveryIndex,
  migrateRuntimeEventCompactionIndex,
  migrateTaskCoreSchema,
  migrateTaskLifecycleSchema,
  migrateTaskContextRegistrySchema,
  migrateParentClosureSchema,
  migrateFirstAttempts,
  migrateSceneColumns,
  migrateSupersededMessages,
];
