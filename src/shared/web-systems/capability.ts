/* What the tools of a learned system are made of, read from the files that the generator wrote. */

import { isUrl } from "../addresses/index.ts";
import {
  fieldsOf,
  firstText,
  isPlainRecord,
  listOf,
  plainText,
  recordsOf,
  textOf,
  uniqueStrings,
} from "../values/index.ts";
import type { ApiContract, RequestField } from "./contract.ts";

export interface ToolParam {
  /** The argument's name in a call. */
  readonly id: string;
  /** The request field's name, as the system spells it. */
  readonly name: string;
  readonly label: string;
  readonly type: string;
  readonly required: boolean;
  /** The values that the system offered. With the type "enum" it takes no other. */
  readonly choices: readonly string[];
  /** What the system calls those that do not say it themselves. */
  readonly choiceNames: Readonly<Record<string, string>>;
  readonly examples: readonly string[];
  /** "object", "array", `LINES` or `LINE_BOXES` when the text is to hold JSON of that kind, else empty. */
  readonly json: string;
}

export interface Capability {
  readonly id: string;
  /** The playbook's action that it runs. */
  readonly action: string;
  readonly title: string;
  readonly risk: string;
  readonly intents: readonly string[];
  readonly params: readonly ToolParam[];
  /** The contract that it sends. Empty when none was learned. */
  readonly contractId: string;
}

/** The titles begin with a verb of ours, for the model. The rest is what the system's pages and buttons say. */
export const ownWordsOf = ({ title }: Pick<Capability, "title">) =>
  title.replace(/^(?:Query|Open|View|Handle|Change|Run [A-Z]+) (?=\S)/, "");

export interface CapabilityMap {
  readonly systemId: string;
  readonly systemName: string;
  readonly baseUrl: string;
  readonly capabilities: readonly Capability[];
  /** False for a map of an earlier version, which knew no form that changes or deletes a record. */
  readonly learnsRecordForms: boolean;
}

export type CallableContract = Pick<ApiContract, "id" | "endpoint" | "method" | "contentType"> & {
  readonly source?: string;
  /** Without those that the executor fills in from the form's page. */
  readonly requestFields: readonly RequestField[];
  /** The members that the body's schema names at its top: a dot in one of them does not nest. */
  readonly bodyMembers: readonly string[];
  /** Sent with every call, such as the name of the operation. */
  readonly fixedBody?: Readonly<Record<string, unknown>> | undefined;
};

const optionValue = (option: unknown) =>
  firstText(fieldsOf(option).value, fieldsOf(option).label, option).trim();

function paramsOf(stored: unknown): ToolParam[] {
  const { required, properties } = fieldsOf(stored);
  return Object.entries(fieldsOf(properties)).map(([id, param]) => {
    const { name, label, type, options, examples, json } = fieldsOf(param);
    return {
      id,
      name: firstText(name, id),
      label: firstText(label, name).trim(),
      type: firstText(type, "string").toLowerCase(),
      required: listOf(required).includes(id),
      choices: uniqueStrings(listOf(options).map(optionValue)),
      choiceNames: Object.fromEntries(
        recordsOf(options)
          .map((option) => [optionValue(option), textOf(option.label).trim()])
          .filter(([value, name]) => name && name !== value),
      ),
      examples: listOf(examples).map(String),
      json: textOf(json),
    };
  });
}

function capabilityOf(stored: Record<string, unknown>): Capability {
  return {
    id: firstText(stored.id, stored.action),
    action: firstText(stored.action, stored.id),
    title: firstText(stored.title, stored.id, "Action"),
    risk: firstText(stored.risk, "read"),
    intents: uniqueStrings(stored.intents),
    params: paramsOf(stored.params),
    contractId: textOf(listOf(fieldsOf(stored.execution).apiContractRefs)[0]),
  };
}

/** What `capability-map.json` holds; null when it is no such map. Of two capabilities with one id the later counts. */
export function capabilityMapOf(stored: unknown, fallbackId: string): CapabilityMap | null {
  const { systemId, systemName, baseUrl, capabilities, learnsRecordForms } = fieldsOf(stored);
  if (!Array.isArray(capabilities)) return null;
  const named = recordsOf(capabilities)
    .map(capabilityOf)
    .filter(({ id }) => id);
  return {
    systemId: firstText(systemId, fallbackId),
    systemName: firstText(systemName, systemId, fallbackId),
    baseUrl: textOf(baseUrl),
    learnsRecordForms: learnsRecordForms === true,
    capabilities: [...new Map(named.map((capability) => [capability.id, capability])).values()],
  };
}

function requestFieldOf(stored: Record<string, unknown>): RequestField {
  const options = recordsOf(stored.options).map(({ label, value }) => ({
    label: textOf(label),
    value: plainText(value),
  }));
  const { name, type, required } = stored;
  return {
    name: textOf(name).trim(),
    in: textOf(stored.in),
    type: textOf(type),
    required: !!required,
    options,
  };
}

/** The contracts that `api-map.json` holds. Of a relative address the card could not say where it leads. */
export function callableContractsOf(apiMap: unknown): CallableContract[] {
  const contracts = recordsOf(fieldsOf(apiMap).contracts);
  return contracts
    .filter(({ endpoint }) => isUrl(textOf(endpoint)))
    .map((stored) => ({
      id: textOf(stored.id),
      source: textOf(stored.source),
      endpoint: textOf(stored.endpoint),
      method: firstText(stored.method, "GET").toUpperCase(),
      contentType: textOf(stored.contentType),
      requestFields: recordsOf(stored.requestFields)
        .filter(({ fromPage }) => !fromPage)
        .map(requestFieldOf),
      bodyMembers: Object.keys(fieldsOf(fieldsOf(stored.requestSchema).properties)),
      ...(isPlainRecord(stored.fixedBody) && { fixedBody: stored.fixedBody }),
    }));
}

export function resolveCapabilityContract(
  { contractId }: Capability,
  contracts: readonly CallableContract[],
): CallableContract | undefined {
  return contractId ? contracts.find(({ id }) => id === contractId) : undefined;
}
