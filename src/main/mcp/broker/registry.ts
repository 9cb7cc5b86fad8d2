/*
 * Puts together the list of tools that the broker knows, from the areas that are handed in.
 * allToolDefinitions builds it in one go, and the two capability reports in it get callbacks that
 * read the same list again later. Those callbacks add the tools of the learned systems, which the
 * returned list does not hold. No context is tested while the list is built: toolAllowed answers
 * who may see a tool.
 */
import { z } from "zod";
import type { Capabilities } from "../../capabilities/index.ts";
import type { LearnedSystem } from "../../config/index.ts";
import { capabilityListTool, capabilityStatusTool } from "./capability-reports.ts";
import { type CharacterLibrary, characterTools, ownerOf } from "./character-tools.ts";
import type { ToolBrokerContext } from "./context.ts";
import { type BrokerToolDefinition, brokerTool } from "./definition.ts";
import { BROWSER_TOOLS, learnedSystemTools, MAIL_TOOLS } from "./described-tools.ts";
import { intentContractTool } from "./intent-contract-tool.ts";
import { rememberTool } from "./remember-tool.ts";
import { type ReadOpenCards, type ReadTasks, scheduleTools } from "./schedule-tools.ts";
import { type ProvideLearningGuide, webLearningTool } from "./web-learning-tool.ts";

interface LegalKnowledge {
  search(request: { readonly query: string; readonly topK?: number | undefined }): unknown;
}

interface RuntimePackInstaller {
  /**
   * The key is the pack's id, which the list reports and asks about. A spec's own `id` is not read
   * here.
   */
  readonly PACK_SPECS: Readonly<
    Record<string, Readonly<Record<"id" | "label" | "description" | "sizeEstimate", unknown>>>
  >;
  installedRuntimePackIds(): ReadonlySet<string>;
  /** How the pack's last install stands; null without one. */
  runtimePackJob(packId: string): unknown;
  /** The install goes on in the background. */
  startRuntimePackInstall(packId: string, options?: { readonly repair: true; readonly force: true }): unknown;
}

/** The tools of an area that is not handed in are not offered. */
export interface BrokerDependencies {
  readonly capabilities: Capabilities;
  readonly legalKnowledgeManager?: LegalKnowledge;
  readonly characters?: CharacterLibrary;
  readonly readTasks?: ReadTasks;
  readonly readOpenCards?: ReadOpenCards;
  readonly provideLearningGuide?: ProvideLearningGuide;
  readonly runtimePackInstaller?: RuntimePackInstaller;
  /** Asked at each report, since a system may have been learned meanwhile. */
  readonly readLearnedSystems?: (activeSkillIds?: readonly string[]) => readonly LearnedSystem[];
}

const legalSearchTool = (knowledge: LegalKnowledge) =>
  brokerTool({
    name: "tovix_legal_search",
    group: "legal-kb",
    description:
      "Search the authorized local China legal knowledge pack and return cited law/article evidence. Use this before legal conclusions; results include version, verification, and source metadata.",
    inputSchema: {
      query: z
        .string()
        .min(1)
        .max(240)
        .describe("legal issue, fact pattern, law title, or article to search"),
      topK: z.int().min(1).max(20).optional().describe("maximum evidence results"),
    },
    annotations: { evidenceKind: "knowledge_base" },
    // Whatever search returns is passed on as it is, a promise included.
    handler: (request) => knowledge.search(request),
  });

/**
 * Both tools need no skill and belong to a platform group, so isPlatformTool holds for them and a
 * platformOnly context can see them without a conversation.
 */
const runtimePackTools = (installer: RuntimePackInstaller) => [
  brokerTool({
    name: "runtime_pack_list",
    group: "runtime-packs",
    description: "List optional Tovix dependency packs and their installed status.",
    inputSchema: {},
    // The installed ids are read once for the whole list, the job once for each pack. Nothing is
    // kept between calls, so asking again is how the agent follows an install.
    handler() {
      const installed = installer.installedRuntimePackIds();
      const packs = Object.entries(installer.PACK_SPECS).map(
        ([id, { label, description, sizeEstimate }]) => ({
          ...{ id, label, description, sizeEstimate },
          installed: installed.has(id),
          job: installer.runtimePackJob(id),
        }),
      );
      return { ok: true, packs };
    },
  }),
  brokerTool({
    name: "runtime_pack_install",
    group: "runtime-packs",
    description:
      "Start installing or repairing an optional Tovix dependency pack as an observable background job. Use runtime_pack_list to observe progress; do not block this tool call waiting for large downloads or health checks.",
    inputSchema: {
      packId: z.string().describe("dependency pack id, for example pro-pdf"),
      repair: z
        .boolean()
        .optional()
        .describe("force reinstall/repair when the pack is recorded as installed but health checks fail"),
    },
    annotations: { destructiveHint: true, openWorldHint: true },
    // With repair true the options are { repair: true, force: true }. With false or nothing they
    // are undefined, so `force` is not sent without a wish to repair.
    handler: ({ packId, repair }) =>
      installer.startRuntimePackInstall(packId, repair ? { repair, force: true } : undefined),
  }),
];

/** Every tool that the broker knows of, whoever may see it. */
export function allToolDefinitions(dependencies: BrokerDependencies): readonly BrokerToolDefinition[] {
  const { capabilities, legalKnowledgeManager, runtimePackInstaller } = dependencies;
  const { characters, readTasks, readOpenCards, provideLearningGuide } = dependencies;
  // The caller's characters that are not archived. A context without an owner, or a broker without
  // a library, gives an empty list and no error.
  const readCharacters = async (context: ToolBrokerContext) => {
    const owner = ownerOf(context);
    const all = (owner && (await characters?.read(owner))) || [];
    return all.filter(({ isArchived }) => !isArchived);
  };
  const reports = {
    capabilities,
    // Names `tools` before it is assigned. That works as long as it is called after the list below
    // is complete; a call while the list is being built would throw a ReferenceError. Since the
    // learned systems are asked for here, two systems with three tools each add six entries to
    // that report only.
    allTools: ({ activeSkillIds }: ToolBrokerContext) => [
      ...tools,
      ...(dependencies.readLearnedSystems?.(activeSkillIds) ?? []).flatMap(learnedSystemTools),
    ],
    // Without an installer no pack counts as installed.
    installedRuntimePackIds: () => runtimePackInstaller?.installedRuntimePackIds() ?? [],
  };
  // The conditions look at the dependencies only, so the list stays the same for all contexts.
  // characterTools is given readTasks even when that is undefined, and scheduleTools is given
  // readCharacters even without a library, where it yields an empty list.
  const tools: readonly BrokerToolDefinition[] = [
    intentContractTool,
    ...(legalKnowledgeManager ? [legalSearchTool(legalKnowledgeManager)] : []),
    capabilityListTool(reports),
    capabilityStatusTool(reports),
    ...MAIL_TOOLS,
    ...(runtimePackInstaller ? runtimePackTools(runtimePackInstaller) : []),
    ...BROWSER_TOOLS,
    ...(characters ? characterTools(characters, readTasks) : []),
    ...(readTasks ? scheduleTools(readTasks, readOpenCards, readCharacters) : []),
    ...(provideLearningGuide ? [webLearningTool(provideLearningGuide)] : []),
    rememberTool,
  ];
  return tools;
}
