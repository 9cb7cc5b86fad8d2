/*
 * Stands in for a learning run: it leaves a signed-in session under the user data, and a spec and
 * contracts in the workspace's work folder. The actions in the spec are derived from the same
 * table that goes out as contracts, so their ids agree. Nothing is run here; the caller gets the
 * argument list, script path first, and runs it itself.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { StorageState } from "../../src/shared/web-systems/index.ts";

/**
 * A field's label is what the user reads when asked to allow a write, as in "Subject: Refused" for
 * title. A field without one, like description, appears under its name.
 */
const CONTRACTS = [
  {
    id: "tickets",
    method: "GET",
    endpoint: "/api/tickets",
    requestFields: [{ name: "status" }, { name: "pageSize" }],
  },
  { id: "ticket", method: "GET", endpoint: "/api/tickets/{id}" },
  {
    id: "create",
    method: "POST",
    endpoint: "/api/tickets",
    contentType: "json",
    requestFields: [{ name: "title", label: "Subject", required: true }, { name: "description" }],
  },
];

/** Leaves what learning the office system would: a login, and the generator's inputs. Answers the generator's arguments. */
export function prepareOfficeSkill(
  office: { base: string; signIn(): StorageState },
  userData: string,
  workspace: string,
): string[] {
  const work = path.join(workspace, ".tovix-work", "web-system-learning");
  function write(file: string, content: object): string {
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, JSON.stringify(content));
    return file;
  }
  // Every method but GET becomes a "submit" named "Create a ticket", so a second writing contract
  // would need a name of its own.
  const actions = CONTRACTS.map(({ id, method, endpoint }) => ({
    id,
    name: method === "GET" ? `Query ${id}` : "Create a ticket",
    risk: method === "GET" ? "read" : "submit",
    entry: endpoint,
    steps: [`Use learned API contract ${id}.`],
  }));
  const spec = { id: "office", name: "Office", baseUrl: office.base, allowedDomains: ["127.0.0.1"], actions };
  write(path.join(userData, "web-sessions", "office.json"), office.signIn());
  return [
    path.resolve("dist/skill-scripts/create_web_system_skill.cjs"),
    ...["--spec", write(path.join(work, "spec.json"), spec)],
    ...[
      "--contracts",
      write(path.join(work, "contracts.json"), { ok: true, schemaVersion: 1, contracts: CONTRACTS }),
    ],
  ];
}
