/**
 * Earlier names of engine settings and the ones that replaced them. Two earlier keys share a replacement:
 * the first of them that holds a value counts.
 */
export const LEGACY_TO_TOVIX: readonly (readonly [earlier: string, current: string])[] = [
  ["ANTHROPIC_BASE_URL", "TOVIX_API_BASE_URL"],
  ["ANTHROPIC_AUTH_TOKEN", "TOVIX_API_KEY"],
  ["ANTHROPIC_API_KEY", "TOVIX_API_KEY"],
  ["ANTHROPIC_MODEL", "TOVIX_MODEL"],
  ["ANTHROPIC_DEFAULT_OPUS_MODEL", "TOVIX_MODEL_OPUS"],
  ["ANTHROPIC_DEFAULT_SONNET_MODEL", "TOVIX_MODEL_SONNET"],
  ["ANTHROPIC_DEFAULT_HAIKU_MODEL", "TOVIX_MODEL_HAIKU"],
  ["CLAUDE_CODE_SUBAGENT_MODEL", "TOVIX_SUBAGENT_MODEL"],
  ["CLAUDE_CODE_EFFORT_LEVEL", "TOVIX_EFFORT_LEVEL"],
];
