/*
 * Registers the conversation channels and adds an event observer that has a model find titles for
 * conversations.
 */
import { type ChannelContext, registerConversationChannels } from "../../channels/index.ts";
import { createTitleObserver } from "../../conversation/index.ts";
import * as engineTexts from "../../engine-text/index.ts";
import { askModel } from "../../models/index.ts";
import type { HooksArea } from "./hooks.ts";
import type { ModelsArea } from "./models.ts";
import type { TurnsArea } from "./turns.ts";

export function wireConversations(app: ChannelContext & HooksArea & ModelsArea & TurnsArea): void {
  const { sessions, models } = app;
  registerConversationChannels({ ...app, engineTexts });
  app.eventBus.addObserver(
    createTitleObserver({
      sessions,
      // Uses the environment of the conversation being titled, looked up when the question is
      // asked.
      ask: (sessionId, question) => askModel(models.environmentOf(sessionId), question),
    }),
  );
}
