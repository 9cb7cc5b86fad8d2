/*
 * Lists the mail providers and gives their translated names, both from one record.
 */
import type { MailProvider } from "../../../../shared/channels/index.ts";
import { t } from "../../../base/index.ts";

const NAME_KEYS: Readonly<Record<MailProvider, string>> = {
  "imap-smtp": "settings.connectors.provider.imap",
  gmail: "settings.connectors.provider.gmail",
  outlook: "settings.connectors.provider.outlook",
  "microsoft-365": "settings.connectors.provider.microsoft365",
};

/**
 * The order of the keys above is the order of the choices.
 */
export const PROVIDERS = Object.keys(NAME_KEYS) as MailProvider[];

export const providerName = (provider: MailProvider): string => t(NAME_KEYS[provider] ?? provider);
