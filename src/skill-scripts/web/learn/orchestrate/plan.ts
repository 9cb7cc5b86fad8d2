import type { LearningOptions } from "./learning-options.ts";
import { type CommandLine, phaseCommands } from "./phase-commands.ts";

const GUARANTEES = [
  "single-default-learning-entrypoint",
  "published-contracts-before-inference",
  "bootstrap-har-before-source-analysis",
  "bounded-same-domain-js-intelligence",
  "source-seeded-expanded-scan",
  "har-to-contracts-from-observed-traffic",
  "coverage-closure-until-stable",
  "auth-recipe-without-raw-token-values",
  "deterministic-finalizer",
];

export type PhaseId =
  | "authPrecondition"
  | "contractDiscovery"
  | "bootstrapScan"
  | "frontendSource"
  | "expandedScan"
  | "harContractsBootstrap"
  | "harContractsExpanded"
  | "coverageClosure"
  | "probeCoverage"
  | "authRecipe"
  | "finalize";

export interface PlanPhase {
  readonly id: PhaseId;
  /** Its failure ends the run. */
  readonly required: boolean;
  readonly kind: "precondition" | "node" | "coverage-closure";
  readonly command: CommandLine;
  readonly outputs: readonly string[];
  readonly skipWhen?: string;
}

export function planPhases(options: LearningOptions): PlanPhase[] {
  const { paths, sessionFile, out } = options;
  const { bootstrapHar, bootstrapScan, expandedHar, expandedScan, contracts, frontendSource } = paths;
  const commands = phaseCommands(options);
  const phase = (id: PhaseId, command: CommandLine, ...outputs: string[]): PlanPhase => ({
    id,
    required: ["bootstrapScan", "expandedScan", "finalize"].includes(id),
    kind: "node",
    command,
    outputs: outputs.filter(Boolean),
  });
  const precondition = sessionFile
    ? ["storage-state", sessionFile]
    : ["capture-session-required-before-authenticated-learning"];
  const closure = ["coverage-closure", paths.closureManifest];
  const skipWhen = sessionFile ? "" : "missing-storage-state";
  return [
    { ...phase("authPrecondition", precondition, sessionFile), kind: "precondition" },
    phase("contractDiscovery", commands.discover(), contracts),
    phase("bootstrapScan", commands.scan(bootstrapHar, bootstrapScan), bootstrapScan, bootstrapHar),
    phase("frontendSource", commands.analyzeSource(), frontendSource),
    phase(
      "expandedScan",
      commands.scan(expandedHar, expandedScan, frontendSource),
      expandedScan,
      expandedHar,
    ),
    phase("harContractsBootstrap", commands.convert(bootstrapHar, bootstrapScan), contracts),
    phase("harContractsExpanded", commands.convert(expandedHar, expandedScan), contracts),
    {
      ...phase("coverageClosure", closure, paths.closureManifest, paths.closureScan),
      kind: "coverage-closure",
    },
    { ...phase("probeCoverage", commands.probe(expandedHar), contracts), skipWhen },
    { ...phase("authRecipe", commands.learnRecipe(expandedHar, expandedScan), paths.authRecipe), skipWhen },
    phase("finalize", commands.finalize(expandedScan, contracts, frontendSource), out),
  ];
}

export function buildPlan(options: LearningOptions) {
  const { baseUrl, allowedDomains, paths } = options;
  return {
    ok: true,
    kind: "web-system-learning-plan",
    schemaVersion: 1,
    baseUrl,
    allowedDomains,
    storageState: options.sessionFile ? "provided" : "missing",
    workDir: paths.workDir,
    paths,
    phases: planPhases(options),
    guarantees: GUARANTEES,
    coverageClosure: {
      enabled: options.closurePasses > 1,
      maxPasses: options.closurePasses,
      stablePasses: options.closureStablePasses,
      manifest: paths.closureManifest,
      mergedScan: paths.closureScan,
    },
  };
}
