/*
 * Finds the phone number in an account status and shortens it for display, either masked or as the
 * two digits of a monogram.
 */
import type { AccountStatus } from "../../shared/channels/index.ts";
import { textOf } from "../../shared/values/index.ts";

/** Services spell the field in two ways. */
export function phoneOf({ user }: AccountStatus): string {
  const phone = user?.phoneE164 ?? user?.phone_e164;
  return textOf(phone);
}

const digitsOf = (phone: string) => phone.replace(/\D/g, "");

export function maskPhone(phone: string): string {
  const digits = digitsOf(phone);
  // From "+86 138 0000 1234" this makes "861****1234".
  return digits.length >= 7 ? `${digits.slice(0, 3)}****${digits.slice(-4)}` : phone.trim();
}

export function phoneMonogram(phone: string): string {
  const digits = digitsOf(phone);
  return digits.length >= 2 ? digits.slice(-2) : "";
}
