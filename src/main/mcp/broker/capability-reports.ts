/*
 * Builds the two broker tools that report on the broker itself: one lists what a session can use,
 * the other explains for each tool why it is or is not available. Both take the full tool list for
 * the context of the call, filter it, and add skills from the capability graph and the state of
 * the runtime packs those skills need. They only read their sources and keep no state, so each
 * call reflects the context it was given.
 */
import { z } from "zod";
import { BASE_CAPABILITIES, type Capabilities, type SkillCapabilityNode } from "../../capabilities/index.ts";
import type { ToolBrokerContext } from "./context.ts";
import {
  availabilityReason,
  type BrokerToolDefinition,
  brokerTool,
  isPlatformTool,
  missingSkillIds,
  toolAllowed,
} from "./definition.ts";

/**
 * Both tools take these functions out of the object by destructuring and call them bare, so an
 * implementation must not rely on `this`.
 */
export interface ReportSources {
  readonly capabilities: Capabilities;
  /**
   * Asked anew on each call, because the tools can differ with the context, for example with the
   * active skills. The result may contain the two report tools themselves.
   */
  allTools(context: ToolBrokerContext): readonly BrokerToolDefinition[];
  installedRuntimePackIds(): Iterable<string>;
}

const STATUS_TOOL = "tovix_capability_status";

/**
 * A hint that is not set counts as false, so a tool without annotations is shown as neither
 * read-only nor destructive.
 */
const summaryOf = ({ name, group, requiredSkillIds, annotations }: BrokerToolDefinition) => ({
  ...{ name, group, requiredSkillIds },
  readOnly: annotations.readOnlyHint === true,
  destructive: annotations.destructiveHint === true,
});

function availabilityDetail(context: ToolBrokerContext, tool: BrokerToolDefinition) {
  // An empty reason is what marks a tool as available; `available` below is derived from it, so
  // the two cannot disagree.
  const reason = availabilityReason(context, tool);
  // Undefined for a tool that brings no check of its own. Only mail and browser tools pass the
  // value on, under the key of the status it belongs to.
  const holds = tool.isAvailable?.(context);
  return {
    ...summaryOf(tool),
    description: tool.description,
    missingSkillIds: missingSkillIds(context, tool),
    requiresSession: !isPlatformTool(tool),
    sessionAvailable: Boolean(context.sessionId),
    brokerHandlerAvailable: !tool.unavailableCode,
    brokerHandlerError: tool.unavailableCode ?? "",
    executionSurface: tool.executionSurface,
    mcpServerName: tool.mcpServerName,
    available: reason === "",
    reason,
    ...(tool.group === "mail" && { connectorStatusKey: "mailConnected", connectorStatusValue: holds }),
    ...(tool.group === "browser" && { runtimeStatusKey: "browserAvailable", runtimeStatusValue: holds }),
  };
}

/**
 * If two skills both require "ffmpeg" and it is not installed, `required` and `missing` hold it
 * once, and its entry in `missingDetails` names both skills.
 */
function packStatus(skills: readonly SkillCapabilityNode[], installedIds: Iterable<string>) {
  // Copied into an array first, since an iterable may be readable only once and the list is
  // searched for every required pack.
  const installed = [...installedIds].sort();
  const required = [...new Set(skills.flatMap((skill) => skill.requiredRuntimePacks))];
  const missing = required.filter((id) => !installed.includes(id));
  const missingDetails = missing.map((id) => ({
    id,
    requiredBy: skills.filter((skill) => skill.requiredRuntimePacks.includes(id)).map((skill) => skill.id),
  }));
  return { required, status: { installed, missing, missingDetails } };
}

export const capabilityListTool = ({ capabilities, allTools, installedRuntimePackIds }: ReportSources) =>
  brokerTool({
    name: "tovix_capability_list",
    group: "capabilities",
    description:
      "List Tovix platform capabilities available to this session, including skills, tools, runtime packs, and fail-open routes.",
    inputSchema: {
      query: z.string().optional().describe("optional user task/query to rank relevant capability skills"),
      files: z
        .array(z.object({ name: z.string().optional(), path: z.string().optional() }))
        .optional()
        .describe("optional referenced files for file-type-aware routing"),
    },
    handler({ query, files }, context) {
      const { sessionId = "", activeSkillIds = [] } = context;
      // An empty query without files counts as no question, but an empty `files` array is truthy
      // and does focus the report.
      const isFocused = Boolean(query || files);
      const skillGraph = isFocused
        ? capabilities.recommendSkillCapabilityGraph({ text: query, files, activeSkillIds })
        : capabilities.listSkillCapabilityGraph();
      // Unfocused, the packs are not looked up at all, so `installed` and `missing` are both
      // empty. `evaluated: false` tells the reader that this does not mean nothing is installed.
      const packs = isFocused ? packStatus(skillGraph, installedRuntimePackIds()) : packStatus([], []);
      // The report tools are left out here, and tools that are not allowed are dropped without a
      // reason. The status report gives the reasons.
      const tools = allTools(context).filter(
        (tool) => tool.group !== "capabilities" && toolAllowed(context, tool),
      );
      return {
        ...{ ok: true, sessionId, activeSkillIds, capabilities: BASE_CAPABILITIES, skillGraph },
        runtimePacks: {
          evaluated: isFocused,
          ...packs.status,
          requiredByRecommendedSkills: packs.required,
          installToolAvailable: tools.some(({ name }) => name === "runtime_pack_install"),
        },
        tools: tools.map(summaryOf),
      };
    },
  });

export const capabilityStatusTool = ({ capabilities, allTools, installedRuntimePackIds }: ReportSources) =>
  brokerTool({
    name: STATUS_TOOL,
    group: "capabilities",
    description:
      "Report session-scoped Tovix capability status and explain which platform tools are available right now.",
    inputSchema: {},
    handler(_args, context) {
      const {
        sessionId = "",
        permissionMode = "",
        activeSkillIds = [],
        connectorStatus = {},
        runtime = {},
      } = context;
      // An active id that the graph does not know drops out here, but stays visible in
      // `activeSkillIds`.
      const activeSkillGraph = capabilities
        .listSkillCapabilityGraph()
        .filter(({ id }) => activeSkillIds.includes(id));
      const packs = packStatus(activeSkillGraph, installedRuntimePackIds());
      // Only this tool itself is left out; the list tool is reported like any other. Unavailable
      // tools stay in, as their reasons are the point of the report.
      const toolDetails = allTools(context)
        .filter(({ name }) => name !== STATUS_TOOL)
        .map((tool) => availabilityDetail(context, tool));
      // Sorted names only, while `toolDetails` keeps the order of `allTools`. An unavailable tool
      // yields an empty array, which `flatMap` removes.
      const tools = toolDetails.flatMap(({ name, available }) => (available ? name : [])).sort();
      return {
        ...{
          ok: true,
          sessionId,
          permissionMode,
          activeSkillIds,
          activeSkillGraph,
          connectorStatus,
          runtime,
        },
        runtimePacks: {
          evaluated: true,
          ...packs.status,
          requiredByActiveSkills: packs.required,
          installToolAvailable: tools.includes("runtime_pack_install"),
        },
        tools,
        toolDetails,
        unavailableTools: toolDetails.filter(({ available }) => !available),
        policy: {
          dependencyInstall: "session_auto_with_confirmation",
          failOpen: true,
          nativeOpenCodeSkills: "not_user_facing",
        },
      };
    },
  });
