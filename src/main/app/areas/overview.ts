import { type ChannelContext, registerApplicationChannels } from "../../channels/index.ts";
import { readFullState } from "../full-state.ts";
import { resolveRuntimeIconDataUrl } from "../icon.ts";
import type { EngineArea } from "./engine.ts";
import type { ModelsArea } from "./models.ts";
import type { ServiceArea } from "./service.ts";

/** What the page asks of the application as a whole. */
export function wireOverview(app: ChannelContext & EngineArea & ModelsArea & ServiceArea): void {
  registerApplicationChannels({
    ...app,
    getIconUrl: resolveRuntimeIconDataUrl,
    getFullState: () => readFullState(app),
  });
}
