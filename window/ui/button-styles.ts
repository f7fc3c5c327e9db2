// A button's variant wins over its size, so a variant with its own horizontal padding keeps it.

const hoverable = "disabled:pointer-events-auto disabled:cursor-default";
const quiet = "rounded-[3px] h-auto border-0 p-0 font-normal text-ink/65";
const pill = "rounded-full font-normal";
// A row may say why it can't be pressed, so its words stay readable.
const stacked =
  "h-auto w-full justify-start text-left font-normal whitespace-normal disabled:text-hint disabled:opacity-100";

const variants = {
  default: "bg-accent text-on-accent hover:bg-accent-strong",
  primary: "bg-accent text-on-accent hover:bg-accent-strong",
  cta: "bg-accent-strong text-on-accent hover:opacity-90",
  outline: "border-stone-strong hover:border-accent hover:text-accent",
  ghost: "border-stone-strong px-2 hover:border-accent hover:text-accent",
  secondary: "border-stone bg-surface hover:border-stone-strong",
  text: "border-0 px-1 text-ink/65 hover:text-ink",
  destructive: "border-error text-error hover:bg-error/10",
  tag: "border-stone bg-surface text-[12px] font-normal hover:border-stone-strong data-[active=true]:border-accent data-[active=true]:bg-accent data-[active=true]:text-on-accent",
  link: "rounded-[3px] border-0 px-0 text-accent-strong hover:underline hover:underline-offset-3",

  pill: `${pill} border-ink/25 hover:border-ink/50 disabled:opacity-40`,
  "pill-primary": `${pill} bg-accent-strong text-on-accent hover:opacity-90 disabled:opacity-40`,
  "pill-danger": `${pill} border-error text-error hover:bg-error/10 disabled:opacity-40`,
  "pill-warning": `${pill} bg-warning text-background hover:opacity-90 disabled:opacity-40`,
  "pill-icon": `${pill} ${hoverable} border-ink/15 hover:border-ink/40 disabled:border-ink/15 disabled:opacity-40 data-[tone=warning]:text-warning`,
  "composer-chip": `${pill} ${hoverable} border-ink/15 font-mono tracking-widest text-ink/80 hover:border-ink/40 disabled:border-ink/15 disabled:opacity-50 data-[active=true]:border-accent data-[active=true]:text-accent data-[on=true]:bg-accent/15`,
  "composer-icon": `${hoverable} rounded-[6px] border-0 text-ink/80 hover:text-ink disabled:opacity-35 data-[tone=accent]:text-accent data-[tone=danger]:text-error`,
  chip: `${pill} ${hoverable} border-ink/15 hover:border-ink/40 disabled:border-ink/15 disabled:opacity-50 data-[active=true]:border-accent data-[active=true]:bg-accent/15`,
  "settings-choice": `${pill} border-ink/25 text-ink/65 hover:border-ink/50 hover:text-ink data-[active=true]:border-accent data-[active=true]:bg-accent/15 data-[active=true]:text-accent`,
  toggle: `${pill} border-ink/12 hover:border-ink/40 data-[active=true]:border-accent data-[active=true]:bg-accent data-[active=true]:text-on-accent`,
  filter: `${pill} border-ink/15 text-hint hover:border-ink/40 hover:text-ink data-[active=true]:border-accent data-[active=true]:bg-accent/15 data-[active=true]:text-accent`,
  range: `${pill} font-mono text-hint hover:text-ink data-[active=true]:border-accent data-[active=true]:text-accent`,

  candidate:
    "border-ink/25 font-normal text-paper hover:border-ink/50 data-[tone=danger]:border-error data-[tone=danger]:text-error",
  menu: `${stacked} flex-col items-start gap-0.5 rounded-[10px] border-0 px-2.5 py-1.5 [--ring-offset:-2px] hover:bg-ink/6 data-[active=true]:bg-ink/8`,
  card: `${stacked} gap-3 border-ink/15 px-3.5 py-3 hover:border-ink/35 disabled:pointer-events-auto disabled:cursor-not-allowed data-[active=true]:border-accent data-[active=true]:bg-accent/10`,
  row: `${stacked} gap-3 rounded-[3px] border-0 px-0 py-[11px]`,
  "icon-ghost":
    "border-0 text-ink/65 hover:bg-ink/8 hover:text-ink data-[tone=danger]:hover:text-error",
  "text-accent": `${quiet} hover:text-accent`,
  "text-danger": `${quiet} hover:text-error`,
  "text-ink": `${quiet} hover:text-ink`,
  "text-mono": `${quiet} font-mono text-[10px] tracking-widest hover:text-accent data-[tone=danger]:hover:text-error`,
};

const sizes = {
  default: "h-8 px-4.5 text-[12.5px]",
  sm: "h-7.5 px-3.5 text-[12px]",
  xs: "h-6 px-2.5 text-[11px]",
  icon: "size-8.5 p-0 text-[14px]",
  "icon-sm": "size-7 p-0 text-[13px]",
  "icon-xs": "size-6 rounded-[6px] p-0 text-[12px]",
  auth: "h-10.5 w-full px-4.5 text-[13.5px] tracking-wider",
  chip: "h-6.5 px-3 text-[12px]",
  "composer-chip": "h-6.5 gap-1.25 px-2.5 text-[10px]",
  "icon-26": "size-6.5 p-0",
  "pill-xs": "h-6 px-2.5 text-[11px]",
  "label-action": "h-auto px-3 py-1.5 text-[11px] leading-[14px]",
  "pill-sm": "h-6.5 px-3 text-[11px]",
  pill: "h-7 px-3 text-[11px]",
  "pill-md": "h-7 gap-1.25 px-3 text-[11.5px]",
  "pill-wide": "h-7 px-3.5 text-[11.5px]",
  "pill-lg": "h-7.5 px-4 text-[12px]",
  filter: "h-auto px-3 py-1.5 text-[11px] tracking-wide",
  "filter-xs": "h-auto px-2.5 py-1 text-[10px] tracking-wide",
  "pill-icon": "size-7 p-0",
  "pill-icon-sm": "size-6.5 p-0",
  "icon-30": "size-7.5 rounded-[10px] p-0",
  inline: "h-auto p-0",
  auto: "h-auto",
};

/** How each button looks: by what it means, and by how much room it takes. */
export const buttonVariants = { variant: variants, size: sizes };

export type ButtonVariant = keyof typeof variants;
export type ButtonSize = keyof typeof sizes;
