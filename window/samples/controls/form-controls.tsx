/*
 * Renders the samples of buttons, choice controls and text fields, one exported component for each
 * group. The button samples are driven by the keys of buttonVariants, so a variant or size added
 * to that table shows up here by itself. A Button takes both a variant and a size, so usualSize
 * finds a size for each variant on show and sizeVariant finds a variant for each size. Choices
 * keeps state that several controls share, so a change in one is seen in the others, while Fields
 * keeps none.
 */
import { Moon, Settings2, Sparkles, Sun } from "lucide-react";
import { useState } from "react";
import {
  Button,
  buttonVariants,
  Checkbox,
  ChoiceToggle,
  Collapsible,
  CollapsiblePanel,
  CollapsibleTrigger,
  DismissIconButton,
  GhostIconButton,
  GlassIconButton,
  HelpTip,
  Input,
  SegmentedPill,
  Switch,
  Tabs,
  TabsList,
  TabsPanel,
  TabsTrigger,
  Textarea,
  ThemeToggle,
  Tooltip,
  type ButtonSize,
  type ButtonVariant,
} from "#window/ui";
import { Row, Section } from "./section.tsx";

/**
 * Object.keys is typed as a list of plain strings, hence the casts here and below. The order of
 * the keys is the order on the page.
 */
const variants = Object.keys(buttonVariants.variant) as ButtonVariant[];
const sizes = Object.keys(buttonVariants.size) as ButtonSize[];

/**
 * Finds a look in which a size can be shown. The pattern matches anywhere in the name:
 * "label-action" contains "label" and gives "pill", while "icon-sm" matches nothing and gives
 * "outline".
 */
function sizeVariant(size: ButtonSize): ButtonVariant {
  // These two names match nothing in the pattern below, so without this line they would be drawn
  // as "outline".
  if (size === "inline" || size === "auto") return "text-ink";
  return /pill|chip|filter|label/.test(size) ? "pill" : "outline";
}

/** The size in which a variant is mostly used. */
function usualSize(variant: ButtonVariant): ButtonSize {
  // The tests run from exact names to prefixes to the fallback, and the first hit wins.
  if (variant === "pill-icon") return "pill-icon";
  if (variant === "composer-icon" || variant === "icon-ghost") return "icon-sm";
  // One rule covers the whole text family: "text-ink" gives "inline".
  if (variant.startsWith("text-")) return "inline";
  // A variant that shares its name with a size takes that size. This has to come before the "pill"
  // prefix test, which would otherwise give such a pill variant the plain "pill" size. The
  // compiler does not narrow the name by the `in` test, hence the cast.
  if (variant in buttonVariants.size) return variant as ButtonSize;
  if (variant.startsWith("pill")) return "pill";
  return variant === "toggle" || variant === "settings-choice" ? "label-action" : "default";
}

/**
 * Variants that get a row of their own. Buttons leaves them out of the wrapping list and draws
 * them through WideVariant, so a variant appears in one place or the other and not in both.
 */
const wide: ButtonVariant[] = ["menu", "card", "row"];
/**
 * Serves variants and sizes alike, as it looks for "icon" anywhere: "icon-ghost", "pill-icon" and
 * "icon-sm" all pass. A button that passes shows a glyph in place of its name, and the name stays
 * readable in the title.
 */
const isIcon = (name: string) => name.includes("icon");

/**
 * Shows one variant at rest, chosen where it has such a look, and disabled, all at the size from
 * usualSize.
 */
function Variant({ variant }: { variant: ButtonVariant }) {
  const size = usualSize(variant);
  // Whether a variant has a chosen look is read from its class names: only those that style
  // data-[active=true] get the "on" sample. A bare `data-active` in JSX is the value true, which
  // React writes out as "true", and that is what the selector matches. A variant that styled its
  // choice through another selector would get no such sample.
  const hasChoice = buttonVariants.variant[variant].includes("data-[active=true]");
  return (
    <div className="flex items-center gap-2">
      <Button variant={variant} size={size} title={variant}>
        {isIcon(variant) ? <Settings2 size={14} /> : variant}
      </Button>
      {hasChoice && (
        <Button variant={variant} size={size} data-active>
          on
        </Button>
      )}
      <Button variant={variant} size={size} disabled>
        {isIcon(variant) ? <Settings2 size={14} /> : "off"}
      </Button>
    </div>
  );
}

/**
 * Shows one wide variant in three equal columns: at rest, chosen and disabled. No size is passed,
 * so the default of Button applies.
 */
function WideVariant({ variant }: { variant: ButtonVariant }) {
  // The element is built once and used in all three buttons, which works because React elements
  // are never changed after they are made. The "menu" variant goes without the icon.
  const content = (
    <>
      {variant !== "menu" && <Sparkles size={14} className="text-accent" />}
      <span>{variant}</span>
      <span className="text-[11px] text-hint">what it does</span>
    </>
  );
  // The chosen column is drawn without the class test that Variant makes, so a variant listed in
  // `wide` should have a chosen look.
  return (
    <div className="grid grid-cols-3 gap-3">
      <Button variant={variant}>{content}</Button>
      <Button variant={variant} data-active>
        {content}
      </Button>
      <Button variant={variant} disabled>
        {content}
      </Button>
    </div>
  );
}

/**
 * The first two sections follow the tables, but the icon buttons are written out by hand: three
 * sizes times three tones give nine glass buttons, and a new size or tone has to be added to those
 * lists to be seen.
 */
export function Buttons() {
  return (
    <>
      <Section title="Button · variant, chosen, disabled">
        <div className="flex flex-wrap items-center gap-x-7 gap-y-4">
          {variants
            .filter((variant) => !wide.includes(variant))
            .map((variant) => (
              <Variant key={variant} variant={variant} />
            ))}
        </div>
        {wide.map((variant) => (
          <WideVariant key={variant} variant={variant} />
        ))}
      </Section>
      <Section title="Button · size">
        <Row>
          {sizes.map((size) => (
            <Button key={size} size={size} variant={sizeVariant(size)} title={size}>
              {isIcon(size) ? <Sparkles size={14} /> : size}
            </Button>
          ))}
        </Row>
      </Section>
      <Section title="Icon buttons">
        <Row>
          {(["control", "ghost", "action"] as const).map((size) =>
            (["ink", "danger", "accent"] as const).map((tone) => (
              <GlassIconButton key={size + tone} size={size} tone={tone} aria-label={tone}>
                <Sparkles size={13} />
              </GlassIconButton>
            )),
          )}
          <GlassIconButton disabled aria-label="off">
            <Sparkles size={13} />
          </GlassIconButton>
          <GhostIconButton aria-label="Settings">
            <Settings2 size={14} />
          </GhostIconButton>
          <DismissIconButton label="Close" />
          <Tooltip content="A disabled icon still explains itself">
            <Button variant="pill-icon" size="pill-icon" disabled aria-label="off">
              <Settings2 size={14} />
            </Button>
          </Tooltip>
          <HelpTip>Everything stays on this computer.</HelpTip>
        </Row>
      </Section>
    </>
  );
}

/**
 * `as const` keeps the values as the literals "chat" and "record", the union that the state in
 * Choices holds, where plain strings would be too wide.
 */
const sides = [
  { value: "chat", label: "Work" },
  { value: "record", label: "Records" },
] as const;
/**
 * The value doubles as the label. The values are plain strings here, which suits the zoom state,
 * itself a string.
 */
const zooms = ["year", "month", "week"].map((value) => ({ value, label: value }));

/**
 * All three pills read and set the same `side`, so a press on one moves the others too. The pill
 * labelled Dark and Light is one of them: it sets "chat" or "record" and leaves the theme alone.
 */
export function Choices() {
  const [side, setSide] = useState<"chat" | "record">("chat");
  const [zoom, setZoom] = useState("month");
  // Drives four switches, two of which show its negation, so that both positions are on the page
  // at once in both sizes.
  const [isOn, setIsOn] = useState(true);
  return (
    <Section title="Choices">
      <Row>
        <SegmentedPill options={sides} value={side} onChange={setSide} />
        <SegmentedPill
          options={[
            { value: "chat", label: "Dark", icon: <Moon /> },
            { value: "record", label: "Light", icon: <Sun /> },
          ]}
          value={side}
          onChange={setSide}
        />
        <ChoiceToggle label="Zoom" options={zooms} value={zoom} onChange={setZoom} />
        <ThemeToggle />
      </Row>
      <div className="w-70">
        <SegmentedPill stretch options={sides} value={side} onChange={setSide} />
      </div>
      <Row>
        <Switch aria-label="md" checked={isOn} onCheckedChange={setIsOn} />
        <Switch aria-label="md" checked={!isOn} onCheckedChange={setIsOn} />
        <Switch aria-label="sm" size="sm" checked={isOn} onCheckedChange={setIsOn} />
        <Switch aria-label="sm" size="sm" checked={!isOn} onCheckedChange={setIsOn} />
        <Switch aria-label="off" disabled />
        <Checkbox aria-label="default" defaultChecked />
        <Checkbox aria-label="default" />
        <Checkbox aria-label="round" variant="round" defaultChecked />
        <Checkbox aria-label="round" variant="round" />
        <Checkbox aria-label="off" disabled defaultChecked />
      </Row>
      <Tabs defaultValue="one">
        <TabsList>
          <TabsTrigger value="one">OVERVIEW</TabsTrigger>
          <TabsTrigger value="two">EVIDENCE</TabsTrigger>
          <TabsTrigger value="three">HISTORY</TabsTrigger>
        </TabsList>
        <TabsPanel value="one" className="pt-3 text-paper">
          The panel of the first tab.
        </TabsPanel>
        <TabsPanel value="two" className="pt-3 text-paper">
          The panel of the second.
        </TabsPanel>
      </Tabs>
      <Collapsible defaultOpen>
        <CollapsibleTrigger className="focus-ring cursor-pointer text-hint">
          Fold
        </CollapsibleTrigger>
        <CollapsiblePanel>
          <p className="pt-2 text-paper">What was folded away.</p>
        </CollapsiblePanel>
      </Collapsible>
    </Section>
  );
}

/**
 * The fields have no state in React: `defaultValue` only sets the first text and the browser keeps
 * what is typed after that. The variants are listed by hand, so a new one has to be added here,
 * and each name serves as key, placeholder and accessible label.
 */
export function Fields() {
  return (
    <Section title="Fields">
      <div className="grid grid-cols-2 gap-x-6 gap-y-3">
        {(["default", "soft", "bare", "pill", "underline"] as const).map((variant) => (
          <Input key={variant} variant={variant} placeholder={variant} aria-label={variant} />
        ))}
        <Input defaultValue="与林博士讨论迁徙数据" aria-label="filled" />
        <Input disabled placeholder="disabled" aria-label="disabled" />
      </div>
      <Textarea placeholder="default" aria-label="default" />
      <Textarea variant="bare" placeholder="bare" aria-label="bare" />
    </Section>
  );
}
