/*
 * Feeds the parsers with sample output of four systems that describe the same two proxies, and
 * expects the same variables from each. Further cases cover a single address, a script and empty
 * output. The last test goes the whole way through adoptSystemProxy with a settings file in a
 * folder of its own.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";
import {
  adoptSystemProxy,
  proxyOfGsettings,
  proxyOfKde,
  proxyOfRegistry,
  proxyOfScutil,
  proxyVariables,
  type SystemProxy,
} from "./system-proxy.ts";

const gnome = (mode: string) => `org.gnome.system.proxy autoconfig-url ''
org.gnome.system.proxy ignore-hosts ['localhost', '*.firm.test']
org.gnome.system.proxy mode '${mode}'
org.gnome.system.proxy.http host 'proxy.firm.test'
org.gnome.system.proxy.http port 3128
org.gnome.system.proxy.https host 'secure.firm.test'
org.gnome.system.proxy.https port 3129
`;
/**
 * The two addresses differ on purpose: one has its port after a space, the other after a colon.
 */
const kde = (type: number) => `[Proxy Settings]
NoProxyFor=localhost,.firm.test
ProxyType=${type}
httpProxy=http://proxy.firm.test 3128
httpsProxy=http://secure.firm.test:3129
`;
/**
 * The number is written in hexadecimal and the lines end with a carriage return, so both must
 * survive the parsing.
 */
const windows = (enabled: number, server: string) => `
HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings
    ProxyEnable    REG_DWORD    0x${enabled}\r
    ProxyServer    REG_SZ    ${server}\r
    ProxyOverride    REG_SZ    *.firm.test;<local>\r
`;
const mac = (enabled: number) => `<dictionary> {
  ExceptionsList : <array> {
    0 : *.firm.test
  }
  HTTPEnable : ${enabled}
  HTTPPort : 3128
  HTTPProxy : proxy.firm.test
  HTTPSEnable : ${enabled}
  HTTPSPort : 3129
  HTTPSProxy : secure.firm.test
}`;
const TWO = "http=proxy.firm.test:3128;https=secure.firm.test:3129";

test.each<[string, SystemProxy, SystemProxy]>([
  ["GNOME", proxyOfGsettings(gnome("manual")), proxyOfGsettings(gnome("none"))],
  ["KDE", proxyOfKde(kde(1)), proxyOfKde(kde(0))],
  ["Windows", proxyOfRegistry(windows(1, TWO)), proxyOfRegistry(windows(0, TWO))],
  ["macOS", proxyOfScutil(mac(1)), proxyOfScutil(mac(0))],
])("reads the proxy that the settings of %s name, and none when it is switched off", (_system, on, off) => {
  // "*.firm.test" has become ".firm.test", "localhost" stands once though GNOME and KDE name it
  // too, and "<local>" of Windows is gone.
  expect(proxyVariables(on)).toEqual({
    HTTP_PROXY: "http://proxy.firm.test:3128",
    HTTPS_PROXY: "http://secure.firm.test:3129",
    NO_PROXY: "localhost,127.0.0.1,::1,.firm.test",
  });
  expect(proxyVariables(off)).toEqual({});
});

test("knows one address for all, and a proxy that only a script names", () => {
  // Without "=" the address counts for both schemes. The host given as second argument ends up
  // last in NO_PROXY.
  const one = proxyOfRegistry(windows(1, "proxy.firm.test:80"));
  expect(proxyVariables(one, "intranet")).toEqual({
    HTTP_PROXY: "http://proxy.firm.test:80",
    HTTPS_PROXY: "http://proxy.firm.test:80",
    NO_PROXY: "localhost,127.0.0.1,::1,.firm.test,intranet",
  });
  expect([proxyOfGsettings(gnome("auto")), proxyOfKde(kde(2)), proxyOfGsettings("")]).toEqual([
    { mode: "script" },
    { mode: "script" },
    { mode: "none" },
  ]);
});

// The settings file is read only on the branch that neither Windows nor macOS reaches.
test.skipIf(process.platform !== "linux")("leaves an environment alone that names a proxy", async () => {
  const desktop = { XDG_CURRENT_DESKTOP: "KDE", XDG_CONFIG_HOME: folderForTest() };
  writeFileSync(path.join(desktop.XDG_CONFIG_HOME, "kioslaverc"), kde(1));
  const bare: NodeJS.ProcessEnv = { ...desktop };
  // The lower-case spelling counts as a choice too, so nothing may be added beside it.
  const chosen: NodeJS.ProcessEnv = { ...desktop, https_proxy: "http://own.test:1" };
  // Each call works on its own environment object, so they can run at the same time.
  await Promise.all([adoptSystemProxy(bare), adoptSystemProxy(chosen)]);
  expect(bare.HTTPS_PROXY).toBe("http://secure.firm.test:3129");
  expect(chosen).toEqual({ ...desktop, https_proxy: "http://own.test:1" });
});
