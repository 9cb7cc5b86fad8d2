import { type ChannelContext, registerConversationChannels } from "../../channels/index.ts";
import * as engineTexts from "../../engine-text/index.ts";
import { hooks } from "../../pending/hooks.ts";

export function wireConversations(app: ChannelContext): void {
  registerConversationChannels({ ...app, hooks, engineTexts });
}
