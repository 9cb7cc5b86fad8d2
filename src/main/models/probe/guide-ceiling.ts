import type { PostChat } from "./chat.ts";
import { type ProbeReply, refusalText } from "./reply.ts";

/** In characters. */
const SYSTEM_PROMPT_PROBE_CANDIDATES = [32_768, 24_576, 16_000, 12_000, 10_000, 8000, 6000, 4000];
const SYSTEM_PROMPT_SIZE_REJECTION_STATUSES = [400, 413, 422];
const CUT_NOTICE = "\n\n[System guide truncated by Tovix for this model's input limit.]";

const QUOTA =
  /\b(?:rate|quota|per\s+(?:minute|second|hour)|(?:tokens?|requests?)\s*\/\s*(?:min|sec)|tpm|rpm|qps)\b/;

/**
 * Services refuse a long system text in words of their own. That a shorter one is taken tells whether its size was at
 * fault; only with a used-up quota it would tell nothing.
 */
function mayBeForSize(reply: ProbeReply): boolean {
  if (!SYSTEM_PROMPT_SIZE_REJECTION_STATUSES.includes(reply.status ?? 0)) return false;
  return !QUOTA.test(refusalText(reply).replace(/[_-]+/g, " "));
}

function promptProbeSlice(guide: string, size: number): string {
  return guide.length <= size ? guide : guide.slice(0, size - CUT_NOTICE.length).trimEnd() + CUT_NOTICE;
}

/** The largest guide that the endpoint takes. Null unless it refused the whole one and took a smaller. */
export async function probeSystemPromptProfile(post: PostChat, sample: string): Promise<number | null> {
  const guide = sample.trim();
  if (!guide) return null;
  for (const size of [
    guide.length,
    ...SYSTEM_PROMPT_PROBE_CANDIDATES.filter((rung) => rung < guide.length),
  ]) {
    const reply = await post({ system: promptProbeSlice(guide, size) });
    if (reply.ok && reply.shape.hasContent) return size < guide.length ? size : null;
    if (!mayBeForSize(reply)) return null;
  }
  return null;
}
