/*
 * Runs findServedPage against a real HTTP server on a free loopback port, with jobs and folders
 * from openJobBench. The cases build on each other: first a job without a recorded address, then
 * one with it, then pages that the server does not show.
 */
import { once } from "node:events";
import { mkdirSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { openJobBench } from "../store/long-tasks/jobs-fixture.ts";
import { findServedPage, jobFiles, type LaunchSpec, writeJobRecord } from "./index.ts";

test("finds the address of a page only where a job's server shows that page", async () => {
  const { folder, dbPath, jobsDir, create } = openJobBench();
  const app = "<title>Lending</title><script src=/app.js></script>";
  const server = createServer(({ url }, response) =>
    response.end(url === "/b%20c.html" ? "<title>B</title>" : app),
  );
  onTestFinished(() => void server.close());
  await once(server.listen(0, "127.0.0.1"), "listening");
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  for (const place of [jobsDir, path.join(folder, "public")]) mkdirSync(place);
  const find = (name: string, text: string) => {
    writeFileSync(path.join(folder, name), text);
    return findServedPage(dbPath, path.join(folder, name));
  };
  // No record is written for this job, so it offers no address and the result is null, although
  // the server would answer with this very page.
  create("watch");
  expect(await find("public/index.html", app)).toBeNull();
  create("server");
  const { specPath } = jobFiles(jobsDir, "server");
  // Only the origin of the recorded address counts; its path is dropped.
  writeJobRecord(specPath, { address: `${origin}api/health` } as LaunchSpec);
  // The candidates start with the shortest: "", "index.html", "public/", "public/index.html". The
  // first already shows the title.
  expect(await find("public/index.html", app)).toBe(origin);
  expect(await find("public/b c.html", "<title>B</title>")).toBe(`${origin}b%20c.html`);
  // It answers every address with its one page.
  expect(await find("report.html", "<title>Report</title>")).toBeNull();
  // No job works there, so the answer comes before the file would be read.
  expect(await findServedPage(dbPath, "/elsewhere/index.html")).toBeNull();
});
