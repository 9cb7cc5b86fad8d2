/** What an agent engine can do, for code that must not know which engine runs. */
const CAPABILITIES = {
  /** Input can join a running turn. */
  streamInput: false,
  emitsThinking: true,
  /** Changes of the environment reach a running engine. */
  hotEnvUpdate: false,
  permissionControl: true,
  permissionAlwaysAsk: true,
  resume: true,
  nativeCompaction: true,
  manualSummarize: true,
  backgroundCompaction: true,
  rawHistory: true,
  plugins: true,
  hooks: false,
};

export type CapabilityKey = keyof typeof CAPABILITIES;
export type RuntimeCapabilities = Readonly<Record<CapabilityKey, boolean>>;

export const CAPABILITY_KEYS = Object.keys(CAPABILITIES) as CapabilityKey[];

/** Exactly the known flags; what is missing counts as "can't". */
export function normalizeRuntimeCapabilities(
  record: Readonly<Record<string, unknown>> | null = {},
): RuntimeCapabilities {
  const flags = CAPABILITY_KEYS.map((key) => [key, Boolean(record?.[key])]);
  return Object.freeze(Object.fromEntries(flags));
}

export const OPENCODE_RUNTIME_CAPABILITIES = normalizeRuntimeCapabilities(CAPABILITIES);

export function capabilitiesForRuntime(runtime: string): RuntimeCapabilities {
  return runtime.toLowerCase() === "opencode"
    ? OPENCODE_RUNTIME_CAPABILITIES
    : normalizeRuntimeCapabilities();
}
