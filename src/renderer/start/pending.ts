import type { PageParts } from "../conversation/index.ts";

/** The parts of areas that are not built yet: characters. Their controls stay hidden. */
export const pendingPageParts = {
  appendSwitchNoticeArticle: () => undefined,
} satisfies Partial<PageParts>;
