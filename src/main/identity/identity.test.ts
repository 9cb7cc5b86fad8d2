import { createHash } from "node:crypto";
import { chmodSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { dataFolderForTest } from "../config/data-folder-fixture.ts";
import {
  type AccountStatus,
  getDeviceId,
  ownerScopeFromPrincipal,
  resolveCharacterOwnerScope,
  resolveCurrentPrincipal,
} from "./index.ts";

let folder = "";
const stateFile = () => path.join(folder, "device-state.json");

beforeEach(() => {
  folder = dataFolderForTest();
});
afterEach(() => {
  chmodSync(folder, 0o700);
});

test("the device keeps its id, with or without an id of the machine", () => {
  const digest = createHash("sha256").update("tovix-device|m1").digest("hex").slice(0, 32);
  expect(getDeviceId(() => "m1")).toBe(`dev_${digest}`);
  expect(getDeviceId(() => "another")).toBe(`dev_${digest}`);
  vi.stubEnv("TOVIX_USER_DATA_DIR", path.join(folder, "wiped"));
  const random = getDeviceId(() => "");
  expect(random).toMatch(/^dev_[0-9a-f-]{36}$/);
  expect(getDeviceId(() => "")).toBe(random);
});

test("other members of the device file stay, and a damaged one does not cost the id", () => {
  writeFileSync(stateFile(), '{"publicKey":"p"}');
  const id = getDeviceId(() => "");
  expect(JSON.parse(readFileSync(stateFile(), "utf8"))).toMatchObject({ publicKey: "p", deviceId: id });
  writeFileSync(stateFile(), '{"deviceId":');
  expect(getDeviceId(() => "")).toBe(id);
  expect(readdirSync(folder).filter((name) => name.includes(".corrupt-"))).toHaveLength(1);
});

test("an id that cannot be stored stays the same for the life of the process", () => {
  vi.stubEnv("TOVIX_USER_DATA_DIR", path.join(stateFile(), "not-a-folder"));
  writeFileSync(stateFile(), "a file where a folder should be");
  expect(getDeviceId(() => "")).toBe(getDeviceId(() => ""));
});

test("rows belong to the account, else to the device, and to nobody while that is unknown", () => {
  const principal = (status: AccountStatus, deviceId = "d") =>
    resolveCurrentPrincipal({ accountStatus: () => status, getDeviceId: () => deviceId });
  expect(principal({ loggedIn: true, user: { id: " u " } })).toBe("user:u");
  expect(principal({ loggedIn: true })).toBe(null);
  expect(principal({})).toBe(null);
  expect(principal({ loggedIn: false })).toBe("device:d");
  expect(principal({ loggedIn: false }, " ")).toBe(null);
  const unreadable = () => {
    throw new Error("no account file");
  };
  expect(resolveCharacterOwnerScope({ accountStatus: unreadable, getDeviceId: () => "d" })).toBe(null);

  const digest = createHash("sha256").update("tovix-character-worlds|account|u").digest("hex");
  for (const text of ["user:u", " user: u "]) {
    expect(ownerScopeFromPrincipal(text)).toBe(`profile:account:${digest}`);
  }
  for (const text of ["user:", "device: ", "phone:u", "", undefined])
    expect(ownerScopeFromPrincipal(text)).toBe(null);
});
