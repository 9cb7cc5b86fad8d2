import { X509Certificate } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import tls from "node:tls";
import { errorMessage, getLogger } from "../base/index.ts";

/** Where Linux systems keep the certificate authorities that they trust, a company's own among them. */
const BUNDLES = [
  "/etc/ssl/certs/ca-certificates.crt",
  "/etc/pki/tls/certs/ca-bundle.crt",
  "/etc/ssl/ca-bundle.pem",
];

/**
 * Node.js trusts a list of its own. It adds the file that this variable names, but only at its start: the engine and
 * its tools do so, and this process adds the file itself. Without such a file, as on Windows and macOS, a newer Node.js
 * asks the system.
 */
export function adoptSystemCertificates(env: NodeJS.ProcessEnv = process.env): void {
  if (env.NODE_EXTRA_CA_CERTS) return;
  const bundle = [env.SSL_CERT_FILE, ...BUNDLES].find((file) => file && existsSync(file));
  if (bundle) env.NODE_EXTRA_CA_CERTS = bundle;
  else env.NODE_USE_SYSTEM_CA ??= "1";
  trustAlso(() => {
    try {
      return (bundle ? certificatesIn(bundle) : systemCertificates()).filter(isCertificate);
    } catch (error) {
      getLogger("network").warn("the system's certificates could not be read: %s", errorMessage(error));
      return [];
    }
  });
}

/** Every connection that names no authorities of its own takes its trust from here. */
function trustAlso(read: () => readonly string[]): void {
  const { createSecureContext } = tls;
  let further: readonly string[] | undefined;
  tls.createSecureContext = (options) => {
    const secure = createSecureContext(options);
    further ??= read();
    if (!options?.ca) for (const certificate of further) secure.context.addCACert(certificate);
    return secure;
  };
}

/** Those that Node.js lacks: each costs every connection a little. */
function certificatesIn(file: string): string[] {
  const END = "-----END CERTIFICATE-----";
  const bodyOf = (certificate: string) => certificate.split("-----")[2]?.replace(/\s/g, "");
  const known = new Set(tls.rootCertificates.map(bodyOf));
  return readFileSync(file, "utf8")
    .split(END)
    .map((text) => text.slice(text.indexOf("-----BEGIN")) + END)
    .filter((certificate) => certificate.startsWith("-----BEGIN") && !known.has(bodyOf(certificate)));
}

/** One that is damaged would fail every connection. */
function isCertificate(text: string): boolean {
  try {
    return Boolean(new X509Certificate(text));
  } catch {
    return false;
  }
}

function systemCertificates(): readonly string[] {
  const { getCACertificates } = tls as { getCACertificates?: (type: "system") => string[] };
  return getCACertificates?.("system") ?? [];
}
