/*
 * Defines the tools for looking into files and archives piece by piece, and makes a server that
 * offers them. Each entry joins a name, a description and a zod schema to a workspace function
 * that does the work. The helpers at the top build the recurring fields and give every tool the
 * same read-only mark. Some tools feed others: index_path returns the id that query_index needs,
 * and list_archive returns the entry paths that read_archive_entry takes.
 */
import { z } from "zod";
import {
  extractPath,
  indexPath,
  inspectPath,
  listArchive,
  queryIndex,
  readArchiveEntry,
  samplePath,
} from "../../workspace/index.ts";
import { createToolServer, type ServedTool } from "../serve-tools.ts";

/**
 * 16 MiB, or 16,777,216 bytes: the highest value the model may ask for as maxEntryBytes.
 */
const MAX_ENTRY_BYTES = 16 * 1024 * 1024;

/**
 * The word is set into the text, so "archive" gives "Absolute or workspace-relative local archive
 * path".
 */
const pathOf = (what: string) => z.string().describe(`Absolute or workspace-relative local ${what} path`);
/**
 * A whole number from 1 to the given limit. With 500, both 0 and 501 are refused by the schema and
 * not cut to fit. A field left out reaches the handler as undefined, so no default is set here.
 */
const upTo = (most: number, description: string) =>
  z.number().int().min(1).max(most).optional().describe(description);
/**
 * Has no upper limit, as the length of the file is not known here. Starting at 1 also rules out 0,
 * which the range check of extract_file_range would take for a missing number.
 */
const lineNumber = (description: string) => z.number().int().min(1).optional().describe(description);

/** An index goes into the application's own folder, so no tool changes anything of the user's. */
function readingTool<Fields extends z.ZodRawShape>({
  example,
  ...tool
}: ServedTool<Fields> & { example: object }) {
  // The example is taken out of the definition and lives on only as text, so inspect_file ends
  // with: Example call: {"path":"/data/report.pdf"}. It is written by hand and not checked against
  // the schema, so a renamed field has to be changed in both places.
  const description = `${tool.description} Example call: ${JSON.stringify(example)}`;
  return { ...tool, description, annotations: { readOnlyHint: true } };
}

/**
 * A new tool should go through readingTool as well, or it lacks the read-only mark and the
 * example. The descriptions are what the model chooses by, so they also say what a tool does not
 * do.
 */
const TOOLS: readonly ServedTool[] = [
  readingTool({
    name: "inspect_file",
    description:
      "Inspect a local file or directory before reading large inputs. Returns compact metadata and recommended next actions without returning full content.",
    example: { path: "/data/report.pdf" },
    inputSchema: { path: pathOf("file/directory") },
    // Hands on the arguments alone: anything else that a handler is called with does not reach
    // inspectPath.
    handler: (args) => inspectPath(args),
  }),
  readingTool({
    name: "sample_file",
    description:
      "Sample a local text-like file or directory manifest. Results are explicitly marked as sampled, not full-file coverage.",
    example: { path: "/data/big.log", strategy: "tail", lines: 100 },
    inputSchema: {
      path: pathOf("file/directory"),
      strategy: z
        .enum(["head", "middle", "tail"])
        .optional()
        .describe("Sampling strategy for line-oriented files"),
      lines: upTo(500, "Number of lines to return"),
    },
    handler: samplePath,
  }),
  readingTool({
    name: "extract_file_range",
    description:
      "Extract an explicit line range from a local text-like file. Large files require a range and never silently become full-context reads.",
    example: { path: "/data/big.log", rangeStart: 1200, rangeEnd: 1300 },
    // Two numbers and no record: some gateways refuse a tool whose arguments nest.
    inputSchema: {
      path: pathOf("file"),
      rangeStart: lineNumber("1-based start line of the extract range"),
      rangeEnd: lineNumber("1-based end line of the extract range"),
    },
    // A range needs both ends: 1200 and 1300 become { start: 1200, end: 1300 }, while a start
    // without an end gives no range at all, just as if neither had been sent. The choice of what
    // to do without one is left to extractPath.
    handler: ({ path, rangeStart: start, rangeEnd: end }) =>
      extractPath({ path, range: start && end ? { start, end } : undefined }),
  }),
  readingTool({
    name: "list_archive",
    description:
      "List a bounded local archive manifest without extracting files. Reports encryption, unsafe paths, expansion risk, and sampled/full coverage.",
    example: { path: "/data/customer.zip", maxEntries: 200 },
    inputSchema: { path: pathOf("archive"), maxEntries: upTo(5000, "Maximum archive entries returned") },
    handler: listArchive,
  }),
  readingTool({
    name: "read_archive_entry",
    description:
      "Read one exact safe text entry from a local archive without extracting it to disk. Encrypted, unsafe, binary, or oversized entries are refused.",
    example: { path: "/data/customer.zip", entryPath: "docs/readme.txt" },
    inputSchema: {
      path: pathOf("archive"),
      entryPath: z.string().describe("Exact entry path returned by list_archive"),
      maxEntryBytes: upTo(MAX_ENTRY_BYTES, "Maximum uncompressed bytes returned"),
    },
    handler: readArchiveEntry,
  }),
  readingTool({
    name: "index_path",
    description:
      "Build a reusable local evidence index for a text-like file, metadata-indexable document/media file, or bounded directory. Returns an index id; it does not answer the user's question by itself.",
    example: { path: "/data/contracts" },
    inputSchema: {
      path: pathOf("file/directory"),
      workspacePath: z
        .string()
        .optional()
        .describe("Current workspace root for workspace-scoped index partitioning"),
      chunkLineCount: upTo(500, "Lines per chunk for text-like files"),
      maxFiles: upTo(1000, "Maximum files to consider in a directory"),
      maxArchives: upTo(100, "Maximum archives to inspect during one directory index build"),
    },
    handler: indexPath,
  }),
  readingTool({
    name: "query_index",
    description:
      "Query a local file intelligence index and return compact evidence chunks with source ranges. This retrieves evidence; it does not invent answers.",
    example: { indexId: "idx_abc123", query: "termination clause", limit: 5 },
    inputSchema: {
      indexId: z.string().describe("Index id returned by index_path"),
      query: z.string().describe("Natural-language or keyword query"),
      limit: upTo(50, "Maximum evidence chunks to return"),
    },
    handler: queryIndex,
  }),
];

/**
 * Each call makes a new server, while the list of tools is built once and shared between them.
 */
export const createFileIntelligenceMcpServer = () => createToolServer("tovix-file-intelligence", TOOLS);
