import path from "node:path";
import { errorMessage, getLogger } from "../../base/index.ts";
import {
  registerCharacterConversationChannels,
  registerCharacterLibraryChannels,
} from "../../channels/index.ts";
import type { CharacterWorlds } from "../../character-worlds/index.ts";
import { PROJECT_ROOT, userHome } from "../../config/index.ts";
import { resolveCharacterOwnerScope } from "../../identity/index.ts";
import { roles } from "../../pending/character-worlds.ts";
import type { Application } from "../application.ts";
import type { ServiceArea } from "./service.ts";
import type { SessionsArea } from "./sessions.ts";

type Needs = Application & ServiceArea & SessionsArea;

/** The area's code is loaded by the first request for it, so that a start pays nothing. */
export function wireCharacterWorlds(app: Needs): void {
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
  registerCharacterLibraryChannels({ ...app, characterWorlds });
  registerCharacterConversationChannels({ ...app, characterWorlds, roles });
  app.lifeCycle.onStop("character worlds", async () => (await opening)?.service.close());
}

async function open({ sessions, service, identity, lifeCycle }: Needs): Promise<CharacterWorlds | null> {
  const { openCharacterWorlds } = await import("../../character-worlds/index.ts");
  if (lifeCycle.isStopping) return null;
  return openCharacterWorlds({
    stores: sessions.stores(),
    homeFolder: userHome(),
    scriptsDir: path.join(PROJECT_ROOT, "dist", "main"),
    resolveOwnerScope: () => resolveCharacterOwnerScope(identity),
    readRollout: service.getRemoteCharacterWorldsPolicySync,
  });
}
