import { existsSync } from "node:fs";
import path from "node:path";
import { isUrlAllowed } from "../../../../shared/web-systems/index.ts";
import { deliverJson, jsonProgram, readJsonFile } from "../../../base/index.ts";
import { operationKey } from "../common/addresses.ts";
import { fileOf, SCOPE_FLAGS, type Scope, scopeOf } from "../common/scope.ts";
import { forEachHarEntry, type HarEntry, isPagePart } from "./har.ts";
import { type ContractsPass, contractsDocumentOf, mergeContracts } from "./merge-contracts.ts";
import { bodyOperationsOf, ObservedOperation } from "./observed-operation.ts";

function isDataOrPage(entry: HarEntry): boolean {
  const {
    resourceType,
    responseBody: { mimeType },
  } = entry;
  if (isPagePart(entry)) return false;
  return resourceType
    ? ["xhr", "fetch", "document"].includes(resourceType)
    : !mimeType || /json/i.test(mimeType);
}

export async function harToContracts(harFile: string, scope: Scope): Promise<ContractsPass> {
  const operations = new Map<string, ObservedOperation>();
  const isHar = await forEachHarEntry(harFile, (entry) => {
    if (!entry.method || !isUrlAllowed(entry.url, scope.allowedDomains) || !isDataOrPage(entry)) return;
    for (const bodyOperation of bodyOperationsOf(entry)) {
      const key = operationKey(entry.method, entry.url, entry.url, bodyOperation);
      const operation = operations.get(key) ?? new ObservedOperation(entry, bodyOperation);
      operations.set(key, operation);
      operation.add(entry);
    }
  });
  const contracts = [...operations.values()].map((operation) => operation.contract());
  return {
    contracts,
    warnings: isHar ? [] : ["NOT_A_HAR"],
    coverage: {
      harLearned: contracts.length,
      harWriteEndpoints: contracts.filter(({ risk }) => risk !== "read").length,
    },
    source: (counts) => ({ kind: "har", ...counts }),
  };
}

export const convertRecording = jsonProgram(
  {
    usage:
      "Usage: har_to_contracts --har <file> --base-url <url> [--allow-domain <host>] [--allowlist <hosts>] [--merge <file>] [--out <file>]",
    values: ["har", ...SCOPE_FLAGS, "merge", "out"],
    failsInOneLine: true,
  },
  async (flags, terminal) => {
    const harFile = path.resolve(terminal.cwd, flags.required("har"));
    const scope = scopeOf(flags);
    const mergeFile = fileOf(flags, "merge", terminal);
    const earlier = contractsDocumentOf(existsSync(mergeFile) && (await readJsonFile(mergeFile)), scope);
    await deliverJson(
      terminal,
      flags.text("out"),
      mergeContracts(earlier, await harToContracts(harFile, scope)),
    );
  },
);
