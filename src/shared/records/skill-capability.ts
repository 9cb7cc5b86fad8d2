/** What a registry skill is for. The skills read it from a registry, and the capabilities match requests against it. */
export type SkillCapabilityContract = {
  readonly schemaVersion: 1;
  readonly kind: "workflow" | "quality" | "tool" | "connector" | "runtime" | "router";
  readonly intents: readonly string[];
  readonly avoidIntents: readonly string[];
  /** Phrases of a request that point to the skill. */
  readonly matchHints: readonly string[];
  readonly avoidHints: readonly string[];
  readonly primaryTools: readonly string[];
  readonly runtimeDependencies: readonly string[];
  readonly inputModes: readonly string[];
  readonly outputModes: readonly string[];
  readonly risk: {
    readonly level: "low" | "medium" | "high";
    readonly confirmation: "none" | "before_mutation" | "always";
  };
  readonly verification: { readonly required: boolean; readonly methods: readonly string[] };
  readonly failure: { readonly recovery: readonly string[] };
};
