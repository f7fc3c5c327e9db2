export { Alert } from "./alert.tsx";
export { AgentIcon, hostedModelBrand, ModelBrandIcon } from "./brand-icons.tsx";
export { buttonVariants, type ButtonSize, type ButtonVariant } from "./button-styles.ts";
export { Button, type ButtonProps } from "./button.tsx";
export { MonoTag, SectionLabel } from "./captions.tsx";
export { Checkbox } from "./checkbox.tsx";
export { Chip, DIM_TINT, FolderIcon, LabelChip } from "./chips.tsx";
export { ChoiceToggle } from "./choice-toggle.tsx";
export { classes } from "./classes.ts";
export { Collapsible, CollapsiblePanel, CollapsibleTrigger } from "./collapsible.tsx";
export { ComposerFade } from "./composer-fade.tsx";
export { ConfirmHost } from "./confirm-host.tsx";
export { Dialog, DialogContent, DialogDescription, DialogFooter, DialogTitle } from "./dialog.tsx";
export { EmptyState } from "./empty-state.tsx";
export { ErrorDetails } from "./error-details.tsx";
export { AppError, ErrorState } from "./error-state.tsx";
export { extensionOf, fileFamilyOf, type FileFamily } from "./file-family.ts";
export { useFileChooser } from "./file-chooser.tsx";
export { FileTypeIcon } from "./file-type-icon.tsx";
export {
  DismissIconButton,
  GhostIconButton,
  GlassIconButton,
  NamedIconButton,
} from "./icon-buttons.tsx";
export { InfiniteSentinel } from "./infinite-sentinel.tsx";
export { keepFocus } from "./keep-focus.ts";
export { KindDot, type Dimension } from "./kind-dot.tsx";
export { LocaleToggle } from "./locale-toggle.tsx";
export type { Artwork, Poses } from "./mascot/artwork.ts";
export { FigureMark } from "./mascot/figure-mark.tsx";
export { InSight } from "./mascot/in-sight.tsx";
export { Mascot, SCENE, type MascotScene } from "./mascot/mascot.tsx";
export { Picture } from "./mascot/picture.tsx";
export { cartonSet } from "./mascot/sets/carton.ts";
export { deskSet } from "./mascot/sets/desk.ts";
export { dizzySet } from "./mascot/sets/dizzy.ts";
export { kiteSet } from "./mascot/sets/kite.ts";
export { ProductIcon } from "./product-icon.tsx";
export { OfflineBanner } from "./offline-banner.tsx";
export { confirm, openDialog, prompt } from "./questions.ts";
export { RovingList } from "./roving-list.tsx";
export { Section } from "./section.tsx";
export { SecureStorageAlert } from "./secure-storage-alert.tsx";
export { SegmentedPill } from "./segmented-pill.tsx";
export { SortableList } from "./sortable-list.tsx";
export { Switch } from "./switch.tsx";
export { Tabs, TabsList, TabsPanel, TabsTrigger } from "./tabs.tsx";
export { Input, Textarea } from "./text-fields.tsx";
export { ThemeToggle } from "./theme-toggle.tsx";
export { Toaster } from "./toaster.tsx";
export { dismissToast, toast, toastError, type ToastAction, type ToastTone } from "./toasts.ts";
export { HelpTip, Tooltip, TooltipContent, TooltipProvider } from "./tooltip.tsx";
export { useChange } from "./use-change.ts";
export { Skeleton, Spinner } from "./waiting.tsx";
export { download } from "./download.ts";
export { Wordmark } from "./wordmark.tsx";
export { ListEmpty, ListError, ListSkeleton } from "./list-states.tsx";
export { useDismiss } from "./use-dismiss.ts";
