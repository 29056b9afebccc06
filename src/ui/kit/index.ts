/** Everything that a screen is made of. See it side by side: `npx vite`, then /gallery.html in a browser. */
export { printOnly, reloadPageSoon, saveExport } from './actions.ts'
export { dropPress } from './hands/clicks.ts'
export { useFigureEdits } from './hands/figureEdits.ts'
export { goOnByEnter } from './hands/nextField.ts'
export { endField, type ProductChoice, useLineScans, useProductScans } from './hands/productScans.ts'
export { isFigureField, useScanner, useScans } from './hands/scannerKeys.ts'
export { type EntryForm, useEntries } from './hooks/entries.tsx'
export { useHotkey } from './hooks/layers.ts'
export { type ListView, useList, useListView, usePaged, usePages } from './hooks/lists.ts'
export { PageErrorProvider, usePageError } from './hooks/pageError.tsx'
export { type PaymentMethodChoice, useOtherMethod, usePaymentMethod } from './hooks/paymentMethod.ts'
export { useAction, useLoad, useOpening, useRequestId } from './hooks/requests.ts'
export { type Session, SessionProvider, useApi, useSession } from './hooks/session.tsx'
export { type TabRequest, useWantedTab } from './hooks/tabs.ts'
export { type Language, TextProvider, useText } from './hooks/text.tsx'
export { useDebounced, useEdits, useFields, useNewDay } from './hooks/values.ts'
export { newRequestId } from './requestId.ts'
export { toast } from './toast.ts'
export { Button, IconButton } from './widgets/Button.tsx'
export { BackgroundField, BrandMark, BrandPreview, BusinessLogo } from './widgets/brand.tsx'
export { SalesTrendChart, TopItemsBarChart } from './widgets/charts.tsx'
export {
  Checkbox,
  Chips,
  ChoiceCards,
  Segmented,
  Switch,
  Tabs,
  ToggleChips,
} from './widgets/choices.tsx'
export { DateField } from './widgets/DateField.tsx'
export { Dialog, Drawer } from './widgets/Dialog.tsx'
export { DocumentFormatSelect } from './widgets/DocumentFormatSelect.tsx'
export { FiguresPlaceholder } from './widgets/FiguresPlaceholder.tsx'
export { FileField } from './widgets/FileField.tsx'
export {
  Field,
  FieldFrame,
  NumberField,
  type Option,
  PasswordField,
  RateField,
  ScanField,
  Select,
  SelectField,
  TextAreaField,
} from './widgets/fields.tsx'
export { Icon, type IconName } from './widgets/Icon.tsx'
export { Kept, useUnsaved } from './widgets/Kept.tsx'
export { AddLine, removal } from './widgets/lines.tsx'
export {
  type Column,
  DataTable,
  EmptyState,
  PageSteps,
  PaginationBar,
  SearchField,
  TableToolbar,
  TwoLines,
} from './widgets/lists.tsx'
export { Menu } from './widgets/Menu.tsx'
export { messageOf, Notice, useFailureText } from './widgets/Notice.tsx'
export { Overlay } from './widgets/Overlay.tsx'
export { showRefused } from './widgets/objections.ts'
export { PagedTable, Pager } from './widgets/PagedTable.tsx'
export { OtherDays, PeriodFilter } from './widgets/PeriodFilter.tsx'
export { ProductField, ProductPicker } from './widgets/ProductPicker.tsx'
export { Avatar, Badge, Disclosure, Facts, MetricCard, MetricCardWithHelp, Page, Panel } from './widgets/page.tsx'
export { QuantityField } from './widgets/QuantityField.tsx'
export { askConfirm, askText, Questions } from './widgets/questions.tsx'
export { Register, RegisterRows } from './widgets/Register.tsx'
export { SignedAmount } from './widgets/SignedAmount.tsx'
export { TimeField } from './widgets/TimeField.tsx'
export { ToastViewport } from './widgets/ToastViewport.tsx'
