/*
 * Collects the names of the tools that four servers offer and checks that each gets a readable
 * label in every set of preview labels. Tools are listed but never called, so bare stubs are
 * enough for what the servers depend on.
 */
import { expect, test } from "vitest";
import { buildToolPreviewLabel, MEDIA_PREVIEW_LABELS } from "../../shared/turn/index.ts";
import { createCapabilities } from "../capabilities/index.ts";
import { loadBundledRegistry } from "../skills/index.ts";
import { allToolDefinitions } from "./broker/registry.ts";
import { connectTo } from "./client-fixture.ts";
import { createFileIntelligenceMcpServer } from "./file-intelligence/server.ts";
import { createMailMcpServer } from "./mail/server.ts";
import { createProcessJobsMcpServer } from "./process-jobs/server.ts";

test("the user reads words for every tool that our servers offer", async () => {
  const broker = allToolDefinitions({
    capabilities: createCapabilities({ loadBundledRegistry }),
    legalKnowledgeManager: { search: () => null },
    characters: {} as never,
    provideLearningGuide: async () => ({}),
    runtimePackInstaller: {} as never,
  }).filter(({ executionSurface }) => executionSurface === "tool_broker");
  // The keys become the prefixes of the tool names below, as in `tovix_process_jobs_job_start`.
  const offered = {
    tovix_tool_broker: broker,
    tovix_process_jobs: await (await connectTo(createProcessJobsMcpServer())).tools(),
    tovix_file_intelligence: await (await connectTo(createFileIntelligenceMcpServer())).tools(),
    mail: await (await connectTo(createMailMcpServer(async () => ({})))).tools(),
  };
  const names = Object.entries(offered).flatMap(([key, tools]) => tools.map(({ name }) => `${key}_${name}`));
  const input = { path: "/a.log" };
  // An underscore left in a label is the sign of a raw tool name that no words were found for.
  const wordless = Object.values(MEDIA_PREVIEW_LABELS).flatMap((labels) =>
    names.filter((name) => /_/.test(buildToolPreviewLabel(name, input, labels))),
  );
  // Without this an empty list of names would pass the next check.
  expect(names.length).toBeGreaterThan(20);
  expect(wordless).toEqual([]);
});
