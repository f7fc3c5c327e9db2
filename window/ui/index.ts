export { Button, type ButtonProps } from "./button.tsx";
export { buttonVariants, type ButtonSize, type ButtonVariant } from "./button-styles.ts";
export { ChoiceToggle } from "./choice-toggle.tsx";
export { classes } from "./classes.ts";
export { ThemeToggle } from "./theme-toggle.tsx";
