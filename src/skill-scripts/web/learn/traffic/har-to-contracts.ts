import { existsSync } from "node:fs";
import path from "node:path";
import { fieldsOf } from "../../../../shared/values/index.ts";
import { isUrlAllowed, shownCallOf } from "../../../../shared/web-systems/index.ts";
import { deliverJson, jsonProgram, readJsonFile } from "../../../base/index.ts";
import type { ScanDocument } from "../../model/index.ts";
import { operationKey, stripQuery } from "../common/addresses.ts";
import { recordNumbering } from "../common/record-kinds.ts";
import { fileOf, SCOPE_FLAGS, type Scope, scopeOf } from "../common/scope.ts";
import { withoutSecrets } from "../common/secrets.ts";
import { readablePages } from "../scan/scan-document.ts";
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

/** The pages of the scan that was recorded tell what the requests of the recording have brought. */
export async function harToContracts(
  harFile: string,
  scope: Scope,
  pages: ScanDocument["pages"] = [],
): Promise<ContractsPass> {
  const operations = new Map<string, ObservedOperation>();
  const numbered = recordNumbering(pages);
  const opened = readablePages(pages).filter(({ source }) => !source);
  const withData = new Set(
    opened.flatMap(({ url, filledBy }) => (filledBy === undefined ? stripQuery(url) : [])),
  );
  const withoutData = new Set(opened.map(({ url }) => stripQuery(url)).filter((url) => !withData.has(url)));
  const shownCalls = new Set(
    readablePages(pages).flatMap((page) => (page.shownCalls ?? []).map(({ call }) => call)),
  );
  const isHar = await forEachHarEntry(harFile, (recorded) => {
    const entry = { ...recorded, url: numbered(recorded.url) };
    if (!entry.method || !isUrlAllowed(entry.url, scope.allowedDomains) || !isDataOrPage(entry)) return;
    if (entry.resourceType === "document" && withoutData.has(stripQuery(recorded.url))) return;
    const { method, url, requestBody } = recorded;
    const { call } = shownCallOf({ method, url: withoutSecrets(url), body: requestBody.text });
    const isShown = shownCalls.has(call);
    for (const bodyOperation of bodyOperationsOf(entry, isShown)) {
      const key = operationKey(entry.method, entry.url, entry.url, bodyOperation);
      const operation = operations.get(key) ?? new ObservedOperation(entry, bodyOperation, isShown);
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
      "Usage: har_to_contracts --har <file> --base-url <url> [--scan <file>] [--allow-domain <host>] [--allowlist <hosts>] [--merge <file>] [--out <file>]",
    values: ["har", "scan", ...SCOPE_FLAGS, "merge", "out"],
    failsInOneLine: true,
  },
  async (flags, terminal) => {
    const harFile = path.resolve(terminal.cwd, flags.required("har"));
    const scope = scopeOf(flags);
    const scanFile = fileOf(flags, "scan", terminal);
    const scan: Partial<ScanDocument> = existsSync(scanFile) ? fieldsOf(await readJsonFile(scanFile)) : {};
    const mergeFile = fileOf(flags, "merge", terminal);
    const earlier = contractsDocumentOf(existsSync(mergeFile) && (await readJsonFile(mergeFile)), scope);
    await deliverJson(
      terminal,
      flags.text("out"),
      mergeContracts(earlier, await harToContracts(harFile, scope, scan.pages)),
    );
  },
);
