import type { CharacterSwitchNotice } from "../../../shared/channels/index.ts";
import { numberOf } from "../../../shared/values/index.ts";
import { client, el, isolated, t } from "../../base/index.ts";
import type { PageParts } from "../../conversation/index.ts";
import { runtimeStore, type SwitchNotice } from "../../live-turn/index.ts";
import type { Visit } from "./control-store.ts";
import { shownName } from "./words.ts";

/** How many a conversation holds, and how many events the main process answers at once. */
const SWITCH_NOTICE_LIMIT = 200;

/** Fetches the changes of the binding that the page has not seen yet. After a failure the next read does it. */
export async function loadSwitchNotices(visit: Visit, bindingVersion: number): Promise<void> {
  const { sessionId } = visit;
  const cursor = runtimeStore.peekRuntimeSession(sessionId)?.switchNoticeCursor ?? 0;
  if (bindingVersion <= cursor) return;
  const afterVersion = Math.max(cursor, bindingVersion - SWITCH_NOTICE_LIMIT);
  const answer = await client.characterWorlds.getSessionCharacterEvents(sessionId, { afterVersion });
  if (!answer.ok || visit.isOver()) return;
  const versions = answer.events.map((event) => numberOf(event.bindingVersion) ?? 0);
  applyCharacterSwitchNotices(sessionId, answer.notices, Math.max(0, ...versions));
}

/** The cursor counts events, since one that keeps the character has no notice and must not be fetched for ever. */
function applyCharacterSwitchNotices(
  sessionId: string,
  notices: readonly CharacterSwitchNotice[],
  eventCursor: number,
): void {
  const session = runtimeStore.getRuntimeSession(sessionId);
  session.switchNoticeCursor = Math.max(session.switchNoticeCursor, eventCursor);
  const held = new Set(session.switchNotices.map(({ bindingVersion }) => bindingVersion));
  const added = notices
    .filter(({ bindingVersion }) => !held.has(bindingVersion))
    .map(
      ({ createdAt, ...notice }): SwitchNotice => ({ ...notice, ts: Date.parse(createdAt) || Date.now() }),
    );
  if (added.length === 0) return;
  session.switchNotices = [...session.switchNotices, ...added]
    .sort((one, other) => one.bindingVersion - other.bindingVersion)
    .slice(-SWITCH_NOTICE_LIMIT);
  runtimeStore.notify();
}

export const appendSwitchNoticeArticle: PageParts["appendSwitchNoticeArticle"] = (
  list,
  message,
  before,
  key,
) => {
  const change = message.meta?.characterSwitch;
  const textContent =
    change?.mode === "character"
      ? t("character.switchNotice.character", { name: isolated(shownName(change.characterName)) })
      : t("character.switchNotice.native");
  const article = el("article", "character-switch-notice", { "data-message-key": key || undefined });
  article.append(el("span", "", { textContent }));
  list.insertBefore(article, before);
};
