import { isPlainRecord, listOf, uniqueStrings } from "../../../shared/values/index.ts";
import { isHostAllowed, normalizeDomain } from "../../../shared/web-systems/index.ts";
import {
  actionName,
  address,
  identifier,
  oneOf,
  record,
  requiredRecord,
  requiredText,
  requiredTexts,
  text,
} from "./field-rules.ts";

const CONNECTOR_KINDS = ["mail", "web", "file", "ticket", "crm", "custom"] as const;
const AUTH_TYPES = ["none", "oauth2", "api-key", "password", "browser-session", "local-profile"] as const;
const RISK_LEVELS = ["read", "prepare", "submit", "destructive"] as const;
const CONFIRMATION_LEVELS = ["none", "review", "explicit"] as const;
const API_METHODS = ["GET", "HEAD", "POST", "PUT", "PATCH", "DELETE"] as const;
const SECRET_KEY_RE = /secret|token|password|authorization|cookie|api[_-]?key/i;
const MAX_REQUEST_FIELDS = 200;

export type Playbook = ReturnType<typeof normalizePlaybookSpec>;

/** Drops what it does not know. Throws for the first broken rule. */
export function normalizePlaybookSpec(value: unknown) {
  const given = requiredRecord(value, "playbook");
  const connector = normalizeConnectorManifest(given.connector);
  const baseUrl = address(given.baseUrl, "baseUrl");
  const allowedDomains = requiredTexts(given.allowedDomains, "allowedDomains")
    .map(normalizeDomain)
    .filter(Boolean);
  if (!isHostAllowed(normalizeDomain(baseUrl), allowedDomains))
    throw new Error(`allowedDomains must include baseUrl host or parent domain: ${normalizeDomain(baseUrl)}`);
  const actions = listOf(given.actions).map((action) => normalizeActionSpec(action, connector.kind));
  if (!actions.length) throw new Error("actions must be a non-empty array");
  const apiContracts = listOf(given.apiContracts).map((contract, index) =>
    normalizeApiContract(contract, index, allowedDomains),
  );
  return {
    schemaVersion: Number(given.schemaVersion) || 1,
    id: identifier(given.id),
    name: requiredText(given.name, "name"),
    description: text(given.description, 1200),
    ...{ baseUrl, allowedDomains, connector, apiContracts, actions },
    createdAt: given.createdAt || new Date().toISOString(),
  };
}

function normalizeConnectorManifest(value: unknown) {
  const given = requiredRecord(value, "connector");
  const kind = oneOf(CONNECTOR_KINDS, text(given.kind) || "custom", "kind");
  const capabilities = requiredTexts(given.capabilities, "capabilities").map((name) =>
    actionName(name, "capability"),
  );
  return {
    schemaVersion: Number(given.schemaVersion) || 1,
    id: identifier(given.id),
    name: requiredText(given.name, "name"),
    kind,
    description: text(given.description, 800),
    capabilities,
    auth: normalizeAuth(given.auth),
    allowRemoteConfig: Boolean(given.allowRemoteConfig),
    metadata: record(given.metadata, "metadata"),
  };
}

function normalizeAuth(value: unknown) {
  const given = record(value, "auth");
  return {
    type: oneOf(AUTH_TYPES, text(given.type) || "none", "auth.type"),
    secretRefs: uniqueStrings(given.secretRefs),
    scopes: uniqueStrings(given.scopes),
    notes: text(given.notes, 500),
  };
}

function normalizeActionSpec(value: unknown, connectorKind: string) {
  const given = requiredRecord(value, "actionSpec");
  const action = actionName(text(given.action), "action");
  const risk = oneOf(RISK_LEVELS, text(given.risk) || "read", "risk");
  const asked = text(given.confirmation) || (risk === "read" ? "none" : "review");
  const confirmation = oneOf(CONFIRMATION_LEVELS, asked, "confirmation");
  if (risk !== "read" && confirmation === "none")
    throw new Error(`${action} requires review or explicit confirmation`);
  if (risk === "destructive" && confirmation !== "explicit")
    throw new Error(`${action} destructive actions require explicit confirmation`);
  return {
    action,
    title: requiredText(given.title, "title"),
    connectorKind: text(given.connectorKind) || connectorKind,
    risk,
    confirmation,
    intentExamples: uniqueStrings(given.intentExamples),
    paramsSchema: record(given.paramsSchema, "paramsSchema"),
    resultSchema: record(given.resultSchema, "resultSchema"),
    steps: uniqueStrings(given.steps),
    selectors: listOf(given.selectors).filter(Boolean),
    metadata: record(given.metadata, "metadata"),
  };
}

function normalizeApiContract(value: unknown, index: number, allowedDomains: readonly string[]) {
  const field = `apiContracts[${index}]`;
  const given = requiredRecord(value, field);
  const endpoint = address(given.endpoint, `${field}.endpoint`);
  const method = oneOf(API_METHODS, text(given.method).toUpperCase() || "GET", `${field}.method`);
  const usualRisk = method === "GET" || method === "HEAD" ? "read" : "submit";
  const contract = {
    id: text(given.id, 100) || `api-${index + 1}`,
    source: text(given.source, 120),
    endpoint,
    method,
    risk: oneOf(RISK_LEVELS, text(given.risk) || usualRisk, `${field}.risk`),
    contentType: text(given.contentType, 80) || "json",
    requestFields: listOf(given.requestFields).slice(0, MAX_REQUEST_FIELDS),
    responseShape: record(given.responseShape, `${field}.responseShape`),
    submitButtons: uniqueStrings(given.submitButtons),
    knownStaticEndpoint: Boolean(given.knownStaticEndpoint),
    needsSubmitProbe: Boolean(given.needsSubmitProbe),
    probePolicy: record(given.probePolicy, `${field}.probePolicy`),
    sourcePage: record(given.sourcePage, `${field}.sourcePage`),
  };
  if (!isHostAllowed(normalizeDomain(endpoint), allowedDomains))
    throw new Error(`${field}.endpoint is outside allowedDomains`);
  return contract;
}

/** A copy in which every field with a name like a secret's has lost its value. */
export function redactConnectorSecrets(fields: object): Record<string, unknown> {
  const redact = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(redact);
    return isPlainRecord(value) ? redactConnectorSecrets(value) : value;
  };
  return Object.fromEntries(
    Object.entries(fields).map(([name, value]) => [
      name,
      SECRET_KEY_RE.test(name) ? "[redacted]" : redact(value),
    ]),
  );
}
