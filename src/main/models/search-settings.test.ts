/*
 * Checks which search provider, address and key a spawned search gets, with environments standing
 * in for the service's and a settings file written by hand.
 */
import { expect, test } from "vitest";
import { modelsFixture } from "./models-fixture.ts";
import { createSearchSettings } from "./search-settings.ts";

/**
 * This instance has a service that supplies no key, so a key can only come from the user's side.
 */
const { getSearchSpawnEnv, setSearchProvider, setSearxngUrl } = createSearchSettings(() => ({}));

test("searches go to a provider that needs no key until the chosen one has its key", () => {
  modelsFixture();
  expect(getSearchSpawnEnv().WEBSEARCH_PROVIDER).toBe("duckduckgo");
  expect(setSearchProvider("iqs")).toMatchObject({ providerId: "iqs", inUseId: "duckduckgo" });
  const withKey = createSearchSettings(() => ({ IQS_API_KEY: "of-the-service" }));
  expect(withKey.getSearchSpawnEnv().WEBSEARCH_PROVIDER).toBe("iqs");
});

test("a save keeps the key that was put there by hand, and each key goes only to its own address", () => {
  // The unknown provider has to fall back to "iqs", and the hand-written key must survive the
  // saves that follow.
  modelsFixture().write("search-settings.json", { providerId: "gone", iqsApiKey: "own" });
  // Credentials, query and the trailing slash go; port and path stay.
  expect(setSearxngUrl("https://u:p@s.example:8/x/?q")).toMatchObject({
    providerId: "iqs",
    searxngUrl: "https://s.example:8/x",
  });
  for (const wrong of ["ftp://s.example", "s.example"])
    expect(setSearxngUrl(wrong)).toMatchObject({ error: "INVALID_URL" });
  expect(setSearchProvider("gone")).toMatchObject({ error: "NOT_FOUND" });
  setSearchProvider("searxng");
  expect(getSearchSpawnEnv()).toMatchObject({
    WEBSEARCH_PROVIDER: "searxng",
    WEBSEARCH_SEARXNG_URL: "https://s.example:8/x",
  });

  // A token is used only together with the service's address, and an address without a key is
  // ignored. In both of those cases the user's own key goes out without the proxy's address. An
  // ordinary service key needs no address.
  const access = (IQS_API_KEY: string, WEBSEARCH_IQS_API_URL: string) => {
    const env = createSearchSettings(() => ({ IQS_API_KEY, WEBSEARCH_IQS_API_URL })).getSearchSpawnEnv();
    return [env.WEBSEARCH_IQS_API_KEY, env.WEBSEARCH_IQS_API_URL];
  };
  expect(access("tovixgw.a.b", "https://proxy.example")).toEqual(["tovixgw.a.b", "https://proxy.example"]);
  expect(access("", "https://proxy.example")).toEqual(["own", undefined]);
  expect(access("tovixgw.a.b", "")).toEqual(["own", undefined]);
  expect(access("of-the-service", "")).toEqual(["of-the-service", undefined]);
});
