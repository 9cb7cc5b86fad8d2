import appWindow from "lucide-static/icons/app-window.svg?raw";
import blocks from "lucide-static/icons/blocks.svg?raw";
import bookOpen from "lucide-static/icons/book-open.svg?raw";
import brainCircuit from "lucide-static/icons/brain-circuit.svg?raw";
import bug from "lucide-static/icons/bug.svg?raw";
import calculator from "lucide-static/icons/calculator.svg?raw";
import calendarClock from "lucide-static/icons/calendar-clock.svg?raw";
import calendarHeart from "lucide-static/icons/calendar-heart.svg?raw";
import chartGantt from "lucide-static/icons/chart-gantt.svg?raw";
import chartLine from "lucide-static/icons/chart-line.svg?raw";
import chartScatter from "lucide-static/icons/chart-scatter.svg?raw";
import clipboardCheck from "lucide-static/icons/clipboard-check.svg?raw";
import clipboardList from "lucide-static/icons/clipboard-list.svg?raw";
import coffee from "lucide-static/icons/coffee.svg?raw";
import compass from "lucide-static/icons/compass.svg?raw";
import conciergeBell from "lucide-static/icons/concierge-bell.svg?raw";
import container from "lucide-static/icons/container.svg?raw";
import draftingCompass from "lucide-static/icons/drafting-compass.svg?raw";
import factory from "lucide-static/icons/factory.svg?raw";
import fileSearch from "lucide-static/icons/file-search.svg?raw";
import footprints from "lucide-static/icons/footprints.svg?raw";
import gauge from "lucide-static/icons/gauge.svg?raw";
import handHeart from "lucide-static/icons/hand-heart.svg?raw";
import handshake from "lucide-static/icons/handshake.svg?raw";
import hardHat from "lucide-static/icons/hard-hat.svg?raw";
import headset from "lucide-static/icons/headset.svg?raw";
import heartHandshake from "lucide-static/icons/heart-handshake.svg?raw";
import hospital from "lucide-static/icons/hospital.svg?raw";
import house from "lucide-static/icons/house.svg?raw";
import houseHeart from "lucide-static/icons/house-heart.svg?raw";
import landmark from "lucide-static/icons/landmark.svg?raw";
import languages from "lucide-static/icons/languages.svg?raw";
import laptop from "lucide-static/icons/laptop.svg?raw";
import layers from "lucide-static/icons/layers.svg?raw";
import lifeBuoy from "lucide-static/icons/life-buoy.svg?raw";
import lightbulb from "lucide-static/icons/lightbulb.svg?raw";
import mail from "lucide-static/icons/mail.svg?raw";
import megaphone from "lucide-static/icons/megaphone.svg?raw";
import messagesSquare from "lucide-static/icons/messages-square.svg?raw";
import microscope from "lucide-static/icons/microscope.svg?raw";
import notebookPen from "lucide-static/icons/notebook-pen.svg?raw";
import partyPopper from "lucide-static/icons/party-popper.svg?raw";
import penLine from "lucide-static/icons/pen-line.svg?raw";
import penTool from "lucide-static/icons/pen-tool.svg?raw";
import plane from "lucide-static/icons/plane.svg?raw";
import presentation from "lucide-static/icons/presentation.svg?raw";
import radar from "lucide-static/icons/radar.svg?raw";
import scale from "lucide-static/icons/scale.svg?raw";
import scanEye from "lucide-static/icons/scan-eye.svg?raw";
import scrollText from "lucide-static/icons/scroll-text.svg?raw";
import server from "lucide-static/icons/server.svg?raw";
import sheet from "lucide-static/icons/sheet.svg?raw";
import shieldCheck from "lucide-static/icons/shield-check.svg?raw";
import shoppingCart from "lucide-static/icons/shopping-cart.svg?raw";
import signpost from "lucide-static/icons/signpost.svg?raw";
import stethoscope from "lucide-static/icons/stethoscope.svg?raw";
import store from "lucide-static/icons/store.svg?raw";
import target from "lucide-static/icons/target.svg?raw";
import telescope from "lucide-static/icons/telescope.svg?raw";
import tractor from "lucide-static/icons/tractor.svg?raw";
import trendingUp from "lucide-static/icons/trending-up.svg?raw";
import truck from "lucide-static/icons/truck.svg?raw";
import umbrella from "lucide-static/icons/umbrella.svg?raw";
import userSearch from "lucide-static/icons/user-search.svg?raw";
import users from "lucide-static/icons/users.svg?raw";
import utensils from "lucide-static/icons/utensils.svg?raw";
import workflow from "lucide-static/icons/workflow.svg?raw";
import wrench from "lucide-static/icons/wrench.svg?raw";

/** By the id of an official character. One that is missing here wears the icon of its category. */
export const ROLE_ICONS: ReadonlyMap<string, string> = new Map([
  ["tovix-product-manager", target],
  ["tovix-project-manager", chartGantt],
  ["tovix-meeting-operator", messagesSquare],
  ["tovix-contract-reviewer", fileSearch],
  ["tovix-spreadsheet-operator", sheet],
  ["tovix-cn-legal-counsel", scale],
  ["tovix-researcher", telescope],
  ["tovix-data-analyst", chartLine],
  ["tovix-market-analyst", radar],
  ["tovix-content-editor", penLine],
  ["tovix-business-writer", mail],
  ["tovix-presentation-strategist", presentation],
  ["tovix-architect", blocks],
  ["tovix-troubleshooter", wrench],
  ["tovix-automation-engineer", workflow],
  ["tovix-mentor", lightbulb],
  ["tovix-strategist", compass],
  ["tovix-companion", coffee],
  ["tovix-career-coach", signpost],
  ["tovix-life-planner", calendarHeart],
  ["tovix-family-coordinator", houseHeart],
  ["tovix-health-routine-coach", footprints],
  ["tovix-hr-business-partner", users],
  ["tovix-recruiter", userSearch],
  ["tovix-executive-operations", calendarClock],
  ["tovix-procurement-specialist", clipboardList],
  ["tovix-full-stack-engineer", layers],
  ["tovix-frontend-engineer", appWindow],
  ["tovix-backend-engineer", server],
  ["tovix-qa-engineer", bug],
  ["tovix-cybersecurity-analyst", shieldCheck],
  ["tovix-devops-it-operator", container],
  ["tovix-data-scientist", chartScatter],
  ["tovix-machine-learning-engineer", brainCircuit],
  ["tovix-ux-researcher", scanEye],
  ["tovix-ux-ui-designer", penTool],
  ["tovix-curriculum-designer", notebookPen],
  ["tovix-tutor", bookOpen],
  ["tovix-academic-researcher", microscope],
  ["tovix-healthcare-navigator", stethoscope],
  ["tovix-healthcare-operations", hospital],
  ["tovix-compliance-officer", clipboardCheck],
  ["tovix-accountant", calculator],
  ["tovix-financial-planning-analyst", trendingUp],
  ["tovix-real-estate-advisor", house],
  ["tovix-construction-coordinator", hardHat],
  ["tovix-manufacturing-planner", factory],
  ["tovix-supply-chain-analyst", truck],
  ["tovix-quality-systems-coordinator", gauge],
  ["tovix-ecommerce-operator", shoppingCart],
  ["tovix-account-executive", handshake],
  ["tovix-customer-success-manager", heartHandshake],
  ["tovix-social-media-strategist", megaphone],
  ["tovix-translator-localizer", languages],
  ["tovix-travel-planner", plane],
  ["tovix-hotel-operations", conciergeBell],
  ["tovix-event-producer", partyPopper],
  ["tovix-nonprofit-program-officer", handHeart],
  ["tovix-grant-writer", scrollText],
  ["tovix-agriculture-operations-planner", tractor],
  ["tovix-freelance-business-manager", laptop],
  ["tovix-retail-store-operations", store],
  ["tovix-restaurant-operations", utensils],
  ["tovix-customer-support-lead", headset],
  ["tovix-civil-structural-engineer", draftingCompass],
  ["tovix-insurance-claims-analyst", umbrella],
  ["tovix-public-administration-specialist", landmark],
  ["tovix-mental-health-support-navigator", lifeBuoy],
]);
