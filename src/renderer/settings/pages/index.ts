import type { SettingsPage } from "../sheet/page.ts";
import { aboutPage } from "./about/index.ts";
import { accountPage } from "./account/index.ts";
import { appsPage } from "./apps/index.ts";
import { mailPage, webLoginsPage } from "./connectors/index.ts";
import { diagnosticsPage } from "./diagnostics/index.ts";
import { generalPage } from "./general/index.ts";
import { mediaPage } from "./media/index.ts";
import { memoryPage } from "./memory/index.ts";
import { mobilePage } from "./mobile/index.ts";
import { modelPage } from "./model/index.ts";
import { permissionPage } from "./permission/index.ts";
import { runtimePage } from "./runtime/index.ts";
import { searchPage } from "./search/index.ts";
import { skillsPage } from "./skills/index.ts";
import { contactPage } from "./support/contact.ts";
import { feedbackPage } from "./support/feedback.ts";
import { usagePage } from "./usage/index.ts";

/** In the order of the navigation column. The sheet first opens on the first. */
export const SETTINGS_PAGES: readonly SettingsPage[] = [
  generalPage,
  modelPage,
  runtimePage,
  skillsPage,
  appsPage,
  permissionPage,
  searchPage,
  mediaPage,
  memoryPage,
  mailPage,
  webLoginsPage,
  mobilePage,
  accountPage,
  usagePage,
  feedbackPage,
  diagnosticsPage,
  contactPage,
  aboutPage,
];
