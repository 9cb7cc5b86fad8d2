import { type ChannelContext, registerConversationChannels } from "../../channels/index.ts";
import * as engineTexts from "../../engine-text/index.ts";
import type { HooksArea } from "./hooks.ts";

export function wireConversations(app: ChannelContext & HooksArea): void {
  registerConversationChannels({ ...app, engineTexts });
}
