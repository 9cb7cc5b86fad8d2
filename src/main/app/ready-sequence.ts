/*
 * Takes the application from packed files to a working state. It waits for the packing to end,
 * wires the areas, then opens the window and the channels side by side, and reaches "working" once
 * both are done. The life-cycle stages are the joints: the channels open after "wired", and
 * "working" waits for the window too. A rejection at any awaited step leaves the later ones undone
 * and passes to the caller. The order of the imports is alphabetical and says nothing about the
 * order of wiring, which wireAreas alone decides.
 */
import { assistantMembers, channelsToServe } from "../../shared/channels/index.ts";
import { getLogger } from "../base/index.ts";
import { opencodeDbPath } from "../config/index.ts";
import { endPacking } from "../runtime/index.ts";
import { type Application, Wiring } from "./application.ts";
import { wireCapabilities } from "./areas/capabilities.ts";
import { wireCharacterDrafts } from "./areas/character-drafts.ts";
import { wireCharacterWorlds } from "./areas/character-worlds.ts";
import { wireCheckpoints } from "./areas/checkpoints/index.ts";
import { wireConnectors } from "./areas/connectors.ts";
import { wireContext } from "./areas/context.ts";
import { wireControl } from "./areas/control.ts";
import { wireConversations } from "./areas/conversations.ts";
import { wireDocuments } from "./areas/documents.ts";
import { wireEngine } from "./areas/engine.ts";
import { wireEvidence } from "./areas/evidence.ts";
import { wireFiles } from "./areas/files.ts";
import { wireGeneratedMedia } from "./areas/generated-media.ts";
import { wireHealth } from "./areas/health.ts";
import { wireHooks } from "./areas/hooks.ts";
import { wireLegalKnowledge } from "./areas/legal-knowledge.ts";
import { wireLongTasks } from "./areas/long-tasks.ts";
import { wireMedia } from "./areas/media.ts";
import { wireMemory } from "./areas/memory.ts";
import { wireMigration } from "./areas/migration.ts";
import { wireModelSettings, wireModels } from "./areas/models.ts";
import { wireOverview } from "./areas/overview.ts";
import { wirePhone, wirePhoneCommands } from "./areas/phone.ts";
import { wireProjects } from "./areas/projects.ts";
import { wireRuntimePacks } from "./areas/runtime-packs.ts";
import { wireScheduledRuns, wireSchedules } from "./areas/schedules.ts";
import { wireSecrets } from "./areas/secrets.ts";
import { wireAccount, wireService } from "./areas/service.ts";
import { wireSessions } from "./areas/sessions.ts";
import { wireSkillSettings, wireSkills } from "./areas/skills.ts";
import { wireSupport } from "./areas/support.ts";
import { wireTasks } from "./areas/tasks.ts";
import { wireTurns } from "./areas/turns.ts";
import { wireUpdates } from "./areas/updates.ts";
import { wireUsage } from "./areas/usage.ts";
import { wireVoice } from "./areas/voice.ts";
import { wireWorkspaceIndex } from "./areas/workspace-index.ts";
import { wireWorkspacePacks } from "./areas/workspace-packs.ts";
import { wireWorkspaceVersions } from "./areas/workspace-versions.ts";
import { wireWorkspaces } from "./areas/workspaces.ts";

/** A wiring file that throws ends the start. What may fail without harm it hands to the life-cycle. */
export async function runReadySequence(app: Application, openWindow: () => Promise<void>): Promise<void> {
  // Awaited before the first area is wired, so that no wiring function runs while this step on the
  // database path is still pending.
  await endPacking(opencodeDbPath());
  wireAreas(app);
  // Called without await, so that the window opens while the stage "wired" is still being reached.
  // A windowless start passes null on, which Promise.all takes as already settled.
  const window = app.isWindowless() ? null : openWindow();
  // The channels open only behind "wired", whatever the window does meanwhile. If either side
  // rejects, "working" is not reached.
  await Promise.all([window, app.lifeCycle.reach("wired").then(() => openChannels(app))]);
  await app.lifeCycle.reach("working");
}

/**
 * Compares the channels that the shared list expects with those that have a handler. A gap is
 * logged and does not stop the start. The comparison must follow the wiring, or channels would be
 * named whose handlers are still to come.
 */
function openChannels({ shell: { channels } }: Application): void {
  const unserved = channelsToServe(assistantMembers).filter((channel) => !channels.serves(channel));
  if (unserved.length) getLogger("channels").warn("channels without a handler: %s", unserved.join(", "));
  channels.open();
}

/** One line an area, each after those that it needs. They stop in the reverse order. */
function wireAreas(app: Application): void {
  // Some areas come in two steps with others between them: wireSchedules stands before wireTurns
  // and wireScheduledRuns after it, and wireModelSettings follows wireEngine while wireModels
  // precedes it. Moving the halves together would change what is already wired when the second one
  // is added.
  new Wiring(app)
    .add(wireMedia)
    .add(wireMigration)
    .add(wireSecrets)
    .add(wireService)
    .add(wireProjects)
    .add(wireSessions)
    .add(wireCharacterDrafts)
    .add(wireWorkspaceIndex)
    .add(wireModels)
    .add(wireUsage)
    .add(wireSkills)
    .add(wireContext)
    .add(wireHooks)
    .add(wireConnectors)
    .add(wireEngine)
    .add(wireModelSettings)
    .add(wireCapabilities)
    .add(wireRuntimePacks)
    .add(wireWorkspaceVersions)
    .add(wireDocuments)
    .add(wireTasks)
    .add(wireEvidence)
    .add(wireSchedules)
    .add(wireCharacterWorlds)
    .add(wireLegalKnowledge)
    .add(wirePhoneCommands)
    .add(wireSupport)
    .add(wireTurns)
    .add(wireScheduledRuns)
    .add(wireAccount)
    .add(wireSkillSettings)
    .add(wireConversations)
    .add(wireWorkspaces)
    .add(wireWorkspacePacks)
    .add(wireFiles)
    .add(wireGeneratedMedia)
    .add(wireMemory)
    .add(wireCheckpoints)
    .add(wireLongTasks)
    .add(wireVoice)
    .add(wirePhone)
    .add(wireUpdates)
    .add(wireControl)
    .add(wireOverview)
    .add(wireHealth);
}
