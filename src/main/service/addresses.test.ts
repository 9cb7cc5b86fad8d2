import { expect, test } from "vitest";
import { type AppEdition, appEdition } from "../config/index.ts";
import { readServiceProfile, serviceBaseCandidates } from "./addresses.ts";
import { isBootstrapDue, normalizeClientPolicy } from "./client-policy.ts";

const [PRIMARY, EDGE, OWN] = ["https://primary.test", "https://edge.test", "https://own.test"];

function profileOf(env: Record<string, string> = {}, edition: Partial<AppEdition> = {}) {
  const regions = { serviceRegions: { china: PRIMARY, uae: EDGE } };
  const profile = readServiceProfile(env, { ...appEdition(), ...regions, ...edition });
  if (!profile) throw new Error("no profile");
  return profile;
}

test("the project as it ships names no service", () => {
  for (const id of ["domestic", "overseas"])
    expect(readServiceProfile({ TOVIX_CLIENT_REGION: "uae" }, { ...appEdition(), id })).toBe(null);
});

test.each<[Record<string, string>, Partial<AppEdition>, string[]]>([
  [{}, {}, [PRIMARY]],
  [{}, { id: "overseas" }, [EDGE, PRIMARY]],
  [{}, { serviceApiBaseUrl: OWN }, [OWN]],
  [{ CLIENT_REGION: " Overseas " }, { serviceApiBaseUrl: OWN }, [EDGE, PRIMARY]],
  [{ TOVIX_SERVICE_API_BASE_URL: ` ${EDGE}// `, TOVIX_CLIENT_REGION: "ae" }, {}, [EDGE]],
  [{ SERVICE_API_BASE_URL: "http://localhost:9" }, {}, ["http://localhost:9"]],
  [{ SERVICE_API_BASE_URL: "http://127.0.0.1.own.test" }, {}, []],
])("with %j and the edition %j, requests go to %j", (env, edition, bases) => {
  const profile = profileOf(env, edition);
  expect(serviceBaseCandidates(profile, profile.configuredBase)).toEqual(bases);
});

test("a policy is completed, and cannot lead to plain http", () => {
  const raw = { apiBaseUrl: "http://own.test", modelGatewayBaseUrl: "http://own.test", extra: 1 };
  const off = { ...raw, features: { accountLogin: false } };
  expect(normalizeClientPolicy(profileOf(), off, "remote")).toMatchObject({
    extra: 1,
    region: "china",
    apiBaseUrl: PRIMARY,
    modelGatewayBaseUrl: `${PRIMARY}/llm`,
    features: { account: false, accountLogin: false, usage: true },
  });
  const forced = normalizeClientPolicy(profileOf({ TOVIX_FORCE_ACCOUNT: " Yes" }), off, "remote");
  expect(forced.features).toMatchObject({ account: true, accountLogin: true });
});

const inMinutes = (minutes: number) => new Date(minutes * 60_000).toISOString();

test.each<[string, Record<string, string>, object, boolean]>([
  ["a fresh policy", {}, {}, false],
  ["one without expiry", {}, { expiresAt: "" }, true],
  ["an expired one", {}, { expiresAt: inMinutes(-1) }, true],
  ["another region than the hint", { CLIENT_REGION: "uae" }, {}, true],
  ["a region given six minutes ago", {}, { receivedAt: inMinutes(-6) }, true],
  ["the same, wished for by the hint", { CLIENT_REGION: "cn" }, { receivedAt: inMinutes(-6) }, false],
])("%s: is the service asked again?", (_name, env, members, isDue) => {
  const raw = { region: "China", expiresAt: inMinutes(60), receivedAt: inMinutes(-4), ...members };
  const profile = profileOf(env);
  expect(isBootstrapDue(profile, normalizeClientPolicy(profile, raw, "cache"), 0)).toBe(isDue);
});
