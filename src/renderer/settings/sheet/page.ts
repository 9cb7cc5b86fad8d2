import type { TemplateResult } from "lit-html";
import type { FileTaker } from "../../base/index.ts";
import type { AppPolicy } from "../app-policy.ts";
import type { SettingsSurroundings } from "../surroundings.ts";

/** One page of the sheet. Its name is the text `settings.nav.<id>`. */
export interface SettingsPage {
  id: string;
  /** A drawing of `lucide-static`. */
  icon: string;
  /** The heading above its item, `settings.navGroup.<group>`. */
  group?: "assistant" | "support";
  /** Pages that name the same item share it, and stand side by side as tabs. Without one, the page's own id. */
  item?: string;
  /** Whether a shared item leads here. */
  opensItem?: true;
  /** A page that the policy takes away is neither shown nor read. */
  isOffered?(policy: AppPolicy): boolean;
  /** Called once, when the page is first needed. */
  create(context: PageContext): PageView;
}

export interface PageContext extends SettingsSurroundings {
  policy: AppPolicy;
  refreshAccountMenu(): Promise<void>;
  /** Draws the sheet from what the page now holds. Costs nothing while the sheet is closed. */
  redraw(): void;
  /** Lets every page read anew, after a change that reaches beyond one. */
  refreshPages(): void;
  closeSheet(): void;
}

/** A page keeps what was read and typed itself: its elements exist only while it is shown. */
export interface PageView {
  draw(): TemplateResult;
  /** Reads the page's data anew, each time the sheet opens. */
  refresh?(): Promise<unknown>;
  /** Begins the page's main action, for a control elsewhere that leads here. */
  start?(): void;
  /** What the page does with files that are dropped onto the sheet now; undefined when it has no use for them. */
  fileTaker?(): FileTaker | undefined;
  /** Between these two the page is in sight. */
  onShown?(): void;
  onHidden?(): void;
}
