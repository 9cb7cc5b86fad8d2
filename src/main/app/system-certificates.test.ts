/*
 * Runs a real HTTPS server with a freshly made certificate and visits it before and after the
 * system's certificates are adopted. One self-signed certificate serves both as the server's own
 * and as the authority in the bundle. The test needs the `openssl` program.
 */
import { execFileSync } from "node:child_process";
import { appendFileSync, readFileSync } from "node:fs";
import { createServer } from "node:https";
import path from "node:path";
import tls from "node:tls";
import { expect, onTestFinished, test } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";
import { listenOnLoopback } from "../../shell/loopback/index.ts";
import { adoptSystemCertificates } from "./system-certificates.ts";

test("trusts a company's own authority from the system's file, of which one entry is damaged", async () => {
  const cwd = folderForTest();
  const certify =
    "req -x509 -newkey rsa:2048 -nodes -days 2 -subj /CN=localhost -keyout key.pem -out system.pem";
  // The visit goes to an IP address, which must therefore stand among the certificate's
  // alternative names.
  const names = ["-addext", "subjectAltName=DNS:localhost,IP:127.0.0.1"];
  execFileSync("openssl", [...certify.split(" "), ...names], { cwd, stdio: "ignore" });
  // Read before the damaged entry is appended, so that the server gets the intact certificate
  // alone.
  const [key, cert] = ["key.pem", "system.pem"].map((name) => readFileSync(path.join(cwd, name)));
  const bundle = path.join(cwd, "system.pem");
  appendFileSync(bundle, "-----BEGIN CERTIFICATE-----\nQUJD\n-----END CERTIFICATE-----\n");
  // Adopting replaces this function for the whole process, so the first one is kept and put back
  // at the end.
  const { createSecureContext } = tls;
  const { port, close } = await listenOnLoopback(
    createServer({ key, cert }, (_, answer) => answer.end("in")),
  );
  onTestFinished(async () => {
    tls.createSecureContext = createSecureContext;
    await close();
  });
  const visit = async () => (await fetch(`https://127.0.0.1:${port}`)).text();

  await expect(visit()).rejects.toThrow();
  const chosen = { NODE_EXTRA_CA_CERTS: "/own.pem", SSL_CERT_FILE: bundle };
  adoptSystemCertificates(chosen);
  expect(chosen.NODE_EXTRA_CA_CERTS).toBe("/own.pem");
  // A variable already set makes the adoption return early, before it touches `tls`, so the server
  // is still refused.
  await expect(visit()).rejects.toThrow();

  const env: NodeJS.ProcessEnv = { SSL_CERT_FILE: bundle };
  adoptSystemCertificates(env);
  expect(env.NODE_EXTRA_CA_CERTS).toBe(bundle);
  expect(await visit()).toBe("in");
});
