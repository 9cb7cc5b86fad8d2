/*
 * Maps the id of a library group or category to its icon, with one general icon for ids it does
 * not know. The rail asks for the icon of each group it draws, and drawMarker asks by category for
 * official characters whose role has no icon of its own. Both kinds of id share one table, so a
 * group and a category must not use the same id. The icons are raw SVG texts that the callers pass
 * to drawIcon.
 */
import archive from "lucide-static/icons/archive.svg?raw";
import badgeCheck from "lucide-static/icons/badge-check.svg?raw";
import brainCircuit from "lucide-static/icons/brain-circuit.svg?raw";
import briefcaseBusiness from "lucide-static/icons/briefcase-business.svg?raw";
import building from "lucide-static/icons/building-2.svg?raw";
import chartLine from "lucide-static/icons/chart-line.svg?raw";
import clock from "lucide-static/icons/clock.svg?raw";
import codeXml from "lucide-static/icons/code-xml.svg?raw";
import coffee from "lucide-static/icons/coffee.svg?raw";
import conciergeBell from "lucide-static/icons/concierge-bell.svg?raw";
import cpu from "lucide-static/icons/cpu.svg?raw";
import factory from "lucide-static/icons/factory.svg?raw";
import graduationCap from "lucide-static/icons/graduation-cap.svg?raw";
import handshake from "lucide-static/icons/handshake.svg?raw";
import hardHat from "lucide-static/icons/hard-hat.svg?raw";
import heartPulse from "lucide-static/icons/heart-pulse.svg?raw";
import landmark from "lucide-static/icons/landmark.svg?raw";
import languages from "lucide-static/icons/languages.svg?raw";
import laptop from "lucide-static/icons/laptop.svg?raw";
import layoutGrid from "lucide-static/icons/layout-grid.svg?raw";
import lightbulb from "lucide-static/icons/lightbulb.svg?raw";
import penLine from "lucide-static/icons/pen-line.svg?raw";
import penTool from "lucide-static/icons/pen-tool.svg?raw";
import scale from "lucide-static/icons/scale.svg?raw";
import shapes from "lucide-static/icons/shapes.svg?raw";
import shoppingBag from "lucide-static/icons/shopping-bag.svg?raw";
import sprout from "lucide-static/icons/sprout.svg?raw";
import star from "lucide-static/icons/star.svg?raw";
import userRound from "lucide-static/icons/user-round.svg?raw";

/**
 * The first seven keys are the fixed groups that the rail also labels by name; the rest are looked
 * up as categories. Keys have to equal the ids exactly, letter case and hyphens included. An id
 * renamed elsewhere but not here raises no error: its icon just turns into the general one. The
 * order of the entries has no effect, since the table is read by key and never walked.
 */
const GROUP_ICONS = new Map([
  ["featured", star],
  ["all", layoutGrid],
  ["industry", building],
  ["official", badgeCheck],
  ["my", userRound],
  ["recent", clock],
  ["archived", archive],
  ["work-delivery", briefcaseBusiness],
  ["research-analysis", chartLine],
  ["content-creation", penLine],
  ["technology-creation", cpu],
  ["business-operations", handshake],
  ["technology-engineering", codeXml],
  ["data-ai", brainCircuit],
  ["design-engineering", penTool],
  ["education-research", graduationCap],
  ["healthcare", heartPulse],
  ["legal-finance", scale],
  ["property-construction", hardHat],
  ["manufacturing-supply", factory],
  ["commerce-customer", shoppingBag],
  ["media-localization", languages],
  ["hospitality-events", conciergeBell],
  ["public-nonprofit", landmark],
  ["agriculture-food", sprout],
  ["freelance", laptop],
  ["learning-growth", lightbulb],
  ["life-support", coffee],
]);

/**
 * Returns a drawing for whatever id it gets, so callers need no check of their own: "my" gives
 * userRound, while a category that is not in the table gives shapes. A Map has no inherited keys,
 * so an id such as "constructor" also ends at shapes.
 */
export const groupIcon = (groupId: string): string => GROUP_ICONS.get(groupId) ?? shapes;
