import type { PageParts } from "../conversation/index.ts";

/** The parts of areas that are not built yet: tasks, schedules, characters, support. Their controls stay hidden. */
export const pendingPageParts = {
  renderLiveTaskStrip: () => undefined,
  createScheduledDraftFromMessage: null,
  rejectScheduledDraftFromMessage: null,
  appendSwitchNoticeArticle: () => undefined,
  openDiagnostics: null,
} satisfies Partial<PageParts>;
