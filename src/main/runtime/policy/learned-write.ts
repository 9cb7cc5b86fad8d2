import type { PermissionRequest } from "../../../shared/records/index.ts";
import { type LooseRecord, textOf } from "../../../shared/values/index.ts";
import {
  bindArguments,
  type CallableContract,
  type Capability,
  type FormChange,
  ownWordsOf,
  PRESSED_BUTTON,
  RECORD_NAME,
} from "../../../shared/web-systems/index.ts";
import { learnedCallOf } from "../../tools/index.ts";

/** What only the program reads that fills in the form. */
const NOT_SENT = [RECORD_NAME, PRESSED_BUTTON];

/** Beyond this a label is a description. */
const LONGEST_LABEL = 40;

/**
 * Fields and choices as the system's pages call them: "dh: 2" says nothing to the user. A box that is not ticked is not
 * sent, and neither is the record's name, which the title gives.
 */
function withNames(
  body: LooseRecord,
  { requestFields }: CallableContract,
  { params }: Capability,
): LooseRecord {
  const shown: LooseRecord = {};
  for (const [name, value] of Object.entries(body).filter(([name]) => !NOT_SENT.includes(name))) {
    const options = requestFields.find((field) => field.name === name)?.options ?? [];
    const withName = (one: unknown) => {
      const label = options.find((option) => option.value === one)?.label;
      return label && label !== one ? `${label} (${one})` : (one ?? false);
    };
    // Of several lines those that stay are null.
    const withNameInList = (one: unknown) => (one === null ? "…" : String(withName(one)));
    const label = params.find((param) => param.name === name)?.label ?? "";
    const isFree = label && label.length <= LONGEST_LABEL && !(label in shown) && !(label in body);
    shown[isFree ? label : name] = Array.isArray(value) ? value.map(withNameInList) : withName(value);
  }
  return shown;
}

/** "800 → 1000", each below the other where a field stands in several lines. */
function toldChange({ values }: FormChange): string | string[] {
  const hadLines = values.some(({ was }) => was);
  const told = values.map(({ line, was, is }) => {
    const change = was === is || (!was && !hadLines) ? is : `${was || "–"} → ${is || "–"}`;
    return line ? `${line}: ${change}` : change;
  });
  const [only = "", ...others] = told;
  return others.length > 0 ? told : only;
}

/** For the card: the request that the tool server will make of these arguments. Nothing for any other tool. */
export function describeLearnedWrite(
  toolName: string,
  input: Readonly<Record<string, unknown>>,
  changes: readonly FormChange[] = [],
): Pick<PermissionRequest, "webWrite"> {
  const call = learnedCallOf(toolName);
  if (!call) return {};
  const { system, capability, contract } = call;
  const { url, query, body = {} } = bindArguments(capability, contract, input);
  const recordName = textOf(body[RECORD_NAME]);
  const title = ownWordsOf(capability) + (recordName && `: ${recordName}`);
  const told = changes.map((change) => [change.name, toldChange(change)]);
  const named = withNames(told.length > 0 ? Object.fromEntries(told) : body, contract, capability);
  return {
    webWrite: { systemName: system.systemName, title, method: contract.method, url, query, body: named },
  };
}
