import {
  isReadMethod,
  joinUrl,
  labelSaysItReads,
  type PlaybookContract,
  type ReadJudge,
  type Risk,
} from "../../../../shared/web-systems/index.ts";
import { isRisk, methodOf, type OperationFields, type PlanOperation } from "./operation.ts";
import type { ActionScope } from "./playbook.ts";
import { requestOf } from "./web-request.ts";

const TEMPLATE_SEGMENT = /^(?:%7B.+%7D|:\w+)$/i;

/** Hinted writes carry the words "write" and "high". */
export function contractRiskOf({ risk }: PlaybookContract, method: string): Risk {
  if (isRisk(risk)) return risk;
  if (risk === "high") return "destructive";
  return !risk && isReadMethod(method) ? "read" : "submit";
}

/** A segment such as "{id}" fits any value. */
function fitsEndpoint(url: string, endpoint: string): boolean {
  const segmentsOf = (address: string) => address.replace(/[?#].*/s, "").split("/");
  const [given, wanted] = [segmentsOf(url), segmentsOf(endpoint)];
  return (
    given.length === wanted.length &&
    wanted.every((one, at) => one === given[at] || TEMPLATE_SEGMENT.test(one))
  );
}

/** What the user would read on the control. A selector or a role says nothing about what a click does. */
function labelsOf(locator: OperationFields): string[] {
  const own = [locator.name, locator.label, locator.text, locator.placeholder];
  return [...own.flatMap((text) => text ?? []), ...(locator.candidates ?? []).flatMap(labelsOf)];
}

/** The risk that a resolved operation has whatever the plan claims for it. */
export function leastRiskOf(
  operation: PlanOperation,
  { apiContracts: contracts, baseUrl }: Pick<ActionScope, "apiContracts" | "baseUrl">,
  reads: ReadJudge,
): Risk {
  const { type, url = baseUrl } = operation;
  if (type === "upload") return "submit";
  const labels = labelsOf(operation);
  if (type === "click") return labels.length > 0 && labels.every(labelSaysItReads) ? "read" : "submit";
  if (type !== "apiRequest" && type !== "goto") return "read";
  const method = type === "goto" ? "GET" : methodOf(operation);
  if (!reads({ ...requestOf(operation), method, url })) return "submit";
  const isLearnedRead = contracts.some(
    (contract) =>
      methodOf(contract) === method &&
      contractRiskOf(contract, method) === "read" &&
      fitsEndpoint(url, joinUrl(baseUrl, contract.endpoint)),
  );
  return isReadMethod(method) || isLearnedRead ? "read" : "submit";
}
