/*
 * Drives Crawl against a fake tab to see how it ends and how many addresses it opens while pages
 * answer, fail or refuse. The tab numbers its visits from 0 and lets statusAt decide each outcome;
 * crawl() returns the ending beside the count, so one request too many or too few fails the test.
 */
import { expect, it } from "vitest";
import { readFlags } from "../../../base/index.ts";
import { scratchFolder } from "../../../base/testing/index.ts";
import { BASE } from "../testing/index.ts";
import { Crawl } from "./crawl.ts";
import { LinkAdviser } from "./link-adviser.ts";
import type { ReadPage } from "./page-record.ts";
import { validateConfig } from "./scan-config.ts";

/** An entry page with ten links, and one to the sign-in page. Each address is answered with the status of the page's one request, or fails. */
async function crawl(statusAt: (url: string, visit: number) => number | null) {
  const args = ["--base-url", BASE, "--allowed-domain", BASE, "--storage-state", "session.json"];
  const flags = readFlags(args, { values: ["base-url", "allowed-domain", "storage-state"] });
  let visits = 0;
  const tab = {
    url: "",
    click: () => Promise.reject(new Error("Nothing to click")),
    async open(url: string) {
      tab.url = url;
      const status = statusAt(new URL(url).pathname, visits++);
      if (status === null) throw new Error("net::ERR_CONNECTION_REFUSED");
      const empty = { headings: [], buttons: [], forms: [], inputs: [], tables: [], navItems: [] };
      const page: object = {
        record: { url, ...empty, networkContracts: [{ status }] },
        followUpUrls: [..."klmnopqrst", "#/login"].map((name) => `${BASE}/${name}`),
      };
      return page as ReadPage;
    },
  };
  const ending = await new Crawl({
    config: await validateConfig(flags, { cwd: scratchFolder() }),
    tab,
    adviser: await LinkAdviser.open(null, ""),
    findings: { pages: [], warnings: [], seedUrlCount: 0 },
    emit: () => undefined,
    saveCheckpoint: async () => undefined,
  })
    .run()
    .catch(String);
  return [ending, visits];
}

it("goes on past dead links, but not when the system is gone or takes no request", async () => {
  // The entry page, ten dead links, and the entry page again after the third, sixth and ninth
  // failure: 1 + 10 + 3 = 14.
  expect(await crawl((url) => (url === "/" ? 200 : null))).toEqual(["complete", 14]);
  // Visits 0 and 1 succeed, 2 to 4 fail, and so does visit 5, the check of the entry page.
  expect(await crawl((_url, visit) => (visit < 2 ? 200 : null))).toEqual([
    "Error: SYSTEM_NOT_ANSWERING: net::ERR_CONNECTION_REFUSED",
    6,
  ]);
  // No page is recorded yet, so the wall is believed without a second request.
  expect(await crawl(() => 401)).toEqual(["auth_blocked", 1]);
});
