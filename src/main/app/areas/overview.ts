import { type ChannelContext, registerApplicationChannels } from "../../channels/index.ts";
import { policy } from "../../pending/service.ts";
import { readFullState } from "../full-state.ts";
import { resolveRuntimeIconDataUrl } from "../icon.ts";
import { modelSetupHint } from "../model-setup-hint.ts";
import type { EngineArea } from "./engine.ts";

/** What the page asks of the application as a whole. */
export function wireOverview(app: ChannelContext & EngineArea): void {
  const sources = { ...app, listPresetsPublic: (): [] => [], getSetupHint: modelSetupHint };
  registerApplicationChannels({
    ...app,
    policy,
    getIconUrl: resolveRuntimeIconDataUrl,
    getFullState: () => readFullState(sources),
  });
}
