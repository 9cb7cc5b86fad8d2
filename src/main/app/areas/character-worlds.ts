/*
 * Connects the character worlds to the application: five groups of channels, the context of a
 * turn, and the stop. The channels and the turns reach the area through one function, which opens
 * it at the first call and shares the result. A failed opening is logged and answered with null,
 * so callers have to handle an area that is not there.
 */
import path from "node:path";
import { errorMessage, getLogger } from "../../base/index.ts";
import {
  registerCharacterAuthoringChannels,
  registerCharacterCatalogueChannels,
  registerCharacterConversationChannels,
  registerCharacterExperienceChannels,
  registerCharacterLibraryChannels,
} from "../../channels/index.ts";
import type { CharacterWorlds } from "../../character-worlds/index.ts";
import { PROJECT_ROOT, userHome } from "../../config/index.ts";
import { resolveCharacterOwnerScope } from "../../identity/index.ts";
import { askModel, type ModelQuestion } from "../../models/index.ts";
import { getLocale } from "../../preferences/index.ts";
import { findOutdatedTasks } from "../../schedules/index.ts";
import type { CharacterWorldsServices } from "../../turn/index.ts";
import type { Application } from "../application.ts";
import type { CharacterDraftsArea } from "./character-drafts.ts";
import type { ModelsArea } from "./models.ts";
import type { SchedulesArea } from "./schedules.ts";
import type { ServiceArea } from "./service.ts";
import type { SessionsArea } from "./sessions.ts";

export type CharacterWorldsArea = {
  /** Loads the area at the first call. Null when it could not be built. */
  characterWorlds(): Promise<CharacterWorlds | null>;
  readonly characterTurns: CharacterWorldsServices;
};

type Needs = Application & CharacterDraftsArea & ServiceArea & SessionsArea & ModelsArea & SchedulesArea;

/** The area's code is loaded by the first request for it, so that a start pays nothing. */
export function wireCharacterWorlds(app: Needs): CharacterWorldsArea {
  // Null before the first request and again after a failure. Otherwise it is the one promise that
  // all callers share, also while the area still loads.
  let opening: Promise<CharacterWorlds | null> | null = null;
  const characterWorlds = () => {
    opening ??= open(app).catch((error) => {
      getLogger("character-worlds").warn("[character-worlds] disabled: %s", errorMessage(error));
      // The cause may pass, as a busy database does: the next request tries again.
      opening = null;
      return null;
    });
    return opening;
  };
  registerCharacterCatalogueChannels({ ...app, characterWorlds, getLocale });
  registerCharacterLibraryChannels({ ...app, characterWorlds });
  registerCharacterConversationChannels({ ...app, characterWorlds });
  registerCharacterAuthoringChannels({
    ...app,
    characterWorlds,
    // The call inside goes to the imported function of the same name, since a method's name is not
    // in scope in its own body.
    async findOutdatedTasks(sessionId, replaced) {
      const services = {
        now: Date.now,
        // Without a scheduler there are no tasks that could be outdated.
        listTasks: () => app.scheduler?.list({}) ?? [],
        async askModel(question: ModelQuestion) {
          // The keys are opened before the environment is read for the question.
          await app.models.openKeys();
          return askModel(app.models.environmentOf(sessionId), question);
        },
      };
      return findOutdatedTasks(services, replaced);
    },
  });
  registerCharacterExperienceChannels({ ...app, characterWorlds });
  // Reads the variable and does not call characterWorlds(), so a stop never loads the area just to
  // close it. An opening under way is awaited first, and null leaves nothing to close.
  app.lifeCycle.onStop("character worlds", async () => (await opening)?.service.close());
  const characterTurns: CharacterWorldsServices = {
    // Without the area a turn gets a null context and goes on, instead of failing.
    compileTurnContext: async (request) =>
      (await characterWorlds())?.runtime.compileTurnContext(request) ?? { context: null },
  };
  return { characterWorlds, characterTurns };
}

async function open({ sessions, service, identity, lifeCycle }: Needs): Promise<CharacterWorlds | null> {
  const { openCharacterWorlds } = await import("../../character-worlds/index.ts");
  // The application may have begun to stop while the code was loading, and then nothing may be
  // opened any more.
  if (lifeCycle.isStopping) return null;
  return openCharacterWorlds({
    stores: sessions.stores(),
    homeFolder: userHome(),
    scriptsDir: path.join(PROJECT_ROOT, "dist", "main"),
    resolveOwnerScope: () => resolveCharacterOwnerScope(identity),
    readRollout: service.getRemoteCharacterWorldsPolicySync,
    getLocale,
  });
}
