/** What the activity views call an action: in English, in Kinyarwanda. */
export const auditActionLabels = {
  TENDER_DOCUMENT_EXPORTED: ['Tender document saved', 'Inyandiko y’isoko yasohowe'],
  CUSTOMER_ACCOUNT_INVOICE_EXPORTED: ['Customer invoice saved', 'Fagitire y’umukiriya yasohowe'],
  CUSTOMER_ACCOUNT_STATEMENT_EXPORTED: ['Customer statement saved', 'Inyandiko ya konti yasohowe'],
  CUSTOMER_COLLECTION_RECEIPT_EXPORTED: ['Payment receipt saved', 'Resi y’ubwishyu yasohowe'],
  CUSTOMER_PO_DOCUMENT_EXPORTED: ['Customer order document saved', 'Inyandiko ya komande yasohowe'],
  CUSTOMER_ACCOUNT_PAYMENT_RECORDED: ['Customer account payment received', 'Ubwishyu bwa konti y’umukiriya bwakiriwe'],
  TENDER_CREATED: ['Tender created', 'Isoko ryanditswe'],
  TENDER_LINE_CREATED: ['Tender requirement added', 'Igikenewe ku isoko cyongeweho'],
  TENDER_LINE_UPDATED: ['Tender requirement updated', 'Igikenewe ku isoko cyahinduwe'],
  TENDER_STATUS_CHANGED: ['Tender stage updated', 'Icyiciro cy’isoko cyahinduwe'],
  TENDER_DOCUMENT_UPDATED: ['Tender checklist updated', 'Inyandiko zisabwa ku isoko zahinduwe'],
  TENDER_INVOICE_CREATED: ['Tender invoice created', 'Fagitire y’isoko yakozwe'],
  TENDER_COLLECTION_RECORDED: ['Tender payment received', 'Ubwishyu bw’isoko bwakiriwe'],
  TENDER_DELIVERY_DISPATCHED: ['Tender delivery recorded', 'Itangwa ry’iby’isoko ryanditswe'],
  TENDER_DELIVERY_STATUS: ['Tender delivery updated', 'Uko iby’isoko byatanzwe byahinduwe'],
  TENDER_INVOICE_CREDIT: ['Tender invoice credited', 'Umwenda wa fagitire y’isoko wagabanyijwe'],
  TENDER_INVOICE_REFUND: ['Tender refund recorded', 'Amafaranga yasubijwe ku isoko yanditswe'],
  TENDER_REVISION_STARTED: ['Tender revision started', 'Ivugururwa ry’isoko ryatangiye'],
  INITIAL_SETUP: ['Business setup completed', 'Igenamiterere ry’ubucuruzi ryarangiye'],
  LOGIN_SUCCESS: ['Signed in', 'Yinjiye muri ORVANTA'],
  LOGIN_FAILED: ['Sign-in attempt failed', 'Kwinjira muri ORVANTA byanze'],
  LOGOUT: ['Signed out', 'Yasohotse muri ORVANTA'],
  SETTINGS_UPDATED: ['Business settings updated', 'Igenamiterere ry’ubucuruzi ryahinduwe'],
  USER_CREATED: ['Staff account created', 'Konti y’umukozi yakozwe'],
  USER_UPDATED: ['Staff account updated', 'Konti y’umukozi yahinduwe'],
  USER_ENABLED: ['Staff account enabled', 'Konti y’umukozi yafunguwe'],
  USER_DISABLED: ['Staff account disabled', 'Konti y’umukozi yahagaritswe'],
  USER_DUPLICATE_CLOSED: ['Duplicate staff account closed', 'Konti y’umukozi yanditswe kabiri yafunzwe'],
  USER_PASSWORD_RESET: ['Staff password reset', 'Ijambo ry’ibanga ry’umukozi ryahinduwe'],
  PRODUCT_CREATED: ['Product created', 'Igicuruzwa cyashyizweho'],
  PRODUCT_UPDATED: ['Product updated', 'Igicuruzwa cyahinduwe'],
  PRODUCT_ARCHIVED: ['Product archived', 'Igicuruzwa cyahagaritswe'],
  PRODUCT_REACTIVATED: ['Product reactivated', 'Igicuruzwa cyasubijweho'],
  PRODUCT_DELETED: ['Unused product deleted', 'Igicuruzwa kidakoreshwa cyasibwe'],
  PRODUCTS_IMPORTED: ['Products imported', 'Ibicuruzwa byinjijwe'],
  MENU_ITEM_CREATED: ['Menu item created', 'Menu nshya yashyizweho'],
  MENU_ITEM_UPDATED: ['Menu item updated', 'Menu yahinduwe'],
  MENU_ITEM_ARCHIVED: ['Menu item archived', 'Menu yahagaritswe'],
  MENU_ITEM_REACTIVATED: ['Menu item reactivated', 'Menu yasubijweho'],
  MENU_RECIPE_UPDATED: ['Menu recipe updated', 'Recipe ya menu yahinduwe'],
  MENU_BATCH_PREPARED: ['Prepared-food batch recorded', 'Batch y’ibiryo byateguwe yanditswe'],
  PREPARED_MENU_REPORT_SAVED: ['Prepared-food closing saved', 'Raporo y’ibiryo byateguwe yabitswe'],
  PREPARED_MENU_REPORT_SUBMITTED: ['Prepared-food closing submitted', 'Raporo y’ibiryo byateguwe yoherejwe'],
  PREPARED_MENU_REPORT_REOPENED: ['Prepared-food closing reopened', 'Raporo y’ibiryo byateguwe yongeye gufungurwa'],
  SALE_COMPLETED: ['Sale completed', 'Igurisha ryarangiye'],
  SALE_RETURNED: ['Return / refund recorded', 'Gusubiza / refund byanditswe'],
  SALE_VOIDED: ['Sale voided', 'Igurisha ryateshejwe agaciro'],
  CUSTOMER_CREDIT_PAYMENT_RECORDED: ['Customer payment received', 'Ubwishyu bw’umukiriya bwakiriwe'],
  RECEIPT_REPRINTED: ['Receipt reprinted', 'Inyemezabuguzi yongeye gusohorwa'],
  SERVICE_ORDER_SENT: ['Commande sent to preparation', 'Commande yoherejwe aho itegurirwa'],
  SERVICE_ORDER_UPDATED: ['Commande updated', 'Commande yahinduwe'],
  INVENTORY_ADJUSTED: ['Inventory adjustment recorded', 'Ihinduka rya stock ryanditswe'],
  STOCK_RECEIPT_CREATED: ['Supplier delivery received', 'Ibyavuye kuri supplier byakiriwe'],
  STOCK_COUNT_STARTED: ['Stock count started', 'Ibarura rya stock ryatangiye'],
  STOCK_COUNT_SUBMITTED: ['Stock count submitted', 'Ibarura rya stock ryoherejwe'],
  STOCK_COUNT_RECONCILED: ['Stock count approved', 'Ibarura rya stock ryemejwe'],
  STOCK_COUNT_CANCELLED: ['Stock count cancelled', 'Ibarura rya stock ryahagaritswe'],
  STOCK_COUNT_SUPERSEDED: ['Stock count replaced', 'Ibarura rya stock ryasimbuwe'],
  EXPENSE_RECORDED: ['Expense recorded', 'Amafaranga yakoreshejwe yanditswe'],
  EXPENSE_CORRECTED: ['Expense corrected', 'Amafaranga yakoreshejwe yakosowe'],
  EXPENSE_VOIDED: ['Expense voided', 'Amafaranga yakoreshejwe yateshejwe agaciro'],
  SUPPLIER_CREDIT_PAYMENT_RECORDED: ['Supplier payment recorded', 'Ubwishyu bwa supplier bwanditswe'],
  SHIFT_OPENED: ['Cashier shift opened', 'Shift ya cashier yafunguwe'],
  SHIFT_CLOSED: ['Cashier shift closed', 'Shift ya cashier yafunzwe'],
  SHIFT_APPROVED: ['Cashier shift approved', 'Shift ya cashier yemejwe'],
  BUSINESS_DAY_CLOSED: ['Business day closed', 'Umunsi w’ubucuruzi wafunzwe'],
  TRANSACTION_EMAIL_SENT: ['Owner notification sent', 'Ubutumwa bwa Owner bwoherejwe'],
  MAILER_PROVISIONING_IMPORTED: ['Email delivery configured', 'Kohereza email byashyizweho'],
  CONTINUITY_BACKUP_UPLOADED: ['Automatic backup completed', 'Automatic backup yarangiye'],
  CONTINUITY_BACKUP_FAILED: ['Automatic backup needs attention', 'Automatic backup ikeneye kwitabwaho'],
  BACKUP_CREATED: ['Local backup created', 'Local backup yakozwe'],
  REPORT_EXPORTED_CSV: ['CSV report exported', 'Raporo ya CSV yasohowe'],
  REPORT_EXPORTED_PDF: ['PDF report exported', 'Raporo ya PDF yasohowe'],
  REPORT_EXPORTED_EXCEL: ['Excel report exported', 'Raporo ya Excel yasohowe'],
  DAILY_CLOSING_EXPORTED: ['Daily closing exported', 'Raporo yo gusoza umunsi yasohowe'],
} as const satisfies Readonly<Record<string, readonly [string, string]>>

/** Every action code that the system writes; the ones without a label are shown in their humanised form. */
export type AuditAction =
  | keyof typeof auditActionLabels
  | 'ACCESS_RECOVERY_REQUEST_EXPORTED'
  | 'AUTOMATED_REPORT_FAILED'
  | 'AUTOMATED_REPORT_SENT'
  | 'BACKUP_DELETED'
  | 'BUSINESS_CONFIGURATION_ACCEPTED'
  | 'BUSINESS_CONFIGURATION_PUBLISHED'
  | 'BUSINESS_CONFIGURATION_SHARE_PENDING'
  | 'BUSINESS_CURRENCIES_UPDATED'
  | 'BUSINESS_DISPLAY_NAME_REVIEW'
  | 'BUSINESS_INSIGHT_DISMISSED'
  | 'CATEGORY_CREATED'
  | 'CATEGORY_DELETED'
  | 'CATEGORY_DISABLED'
  | 'CATEGORY_ENABLED'
  | 'CATEGORY_UPDATED'
  | 'CLOUD_OWNER_ACCOUNT_INITIALIZED'
  | 'CLOUD_SHARING_POLICY_UPDATED'
  | 'CONTINUITY_ENROLLED'
  | 'CONTINUITY_POLICY_UPDATED'
  | 'CONTINUITY_RECOVERY_KEY_EXPORTED'
  | 'CONTINUITY_RECOVERY_KEY_IMPORTED'
  | 'CONTINUITY_RESTORE_COMPLETED'
  | 'CONTINUITY_RESTORE_REQUESTED'
  | 'CUSTOMER_ARCHIVED'
  | 'CUSTOMER_CREATED'
  | 'CUSTOMER_PO_ACCEPTANCE_RECORDED'
  | 'CUSTOMER_PO_AMENDED'
  | 'CUSTOMER_PO_CANCELLED'
  | 'CUSTOMER_PO_CAPTURED'
  | 'CUSTOMER_PO_COLLECTION_RECORDED'
  | 'CUSTOMER_PO_CREDITED'
  | 'CUSTOMER_PO_DELIVERY_LINKED'
  | 'CUSTOMER_PO_INVOICED'
  | 'CUSTOMER_PO_INVOICE_LINKED'
  | 'CUSTOMER_PO_POSTED_SALE_LINKED'
  | 'CUSTOMER_PO_REFUNDED'
  | 'CUSTOMER_PO_RETURN_ACTION'
  | 'CUSTOMER_PO_RETURN_RECEIVED'
  | 'CUSTOMER_PO_WAREHOUSE_DISPATCHED'
  | 'CUSTOMER_REACTIVATED'
  | 'CUSTOMER_UPDATED'
  | 'EXPENSE_CATEGORY_CREATED'
  | 'EXPENSE_CATEGORY_DELETED'
  | 'EXPENSE_CATEGORY_DISABLED'
  | 'EXPENSE_CATEGORY_ENABLED'
  | 'EXPENSE_CATEGORY_UPDATED'
  | 'LOCAL_BACKUP_RETENTION_UPDATED'
  | 'OFFSITE_BACKUP_FAILED'
  | 'OFFSITE_BACKUP_SENT'
  | 'ONLINE_SERVICE_POLICY_UPDATED'
  | 'OWNER_ACCESS_RECOVERED'
  | 'OWNER_REPORT_MANUAL_FAILED'
  | 'OWNER_REPORT_MANUAL_SENT'
  | 'OWNER_REPORT_TEST_FAILED'
  | 'OWNER_REPORT_TEST_SENT'
  | 'PAYMENT_METHOD_UPDATED'
  | 'PRICE_UPDATED'
  | 'PRODUCT_TYPE_CHANGED'
  | 'PRODUCT_UNIT_CONVERSION_DISABLED'
  | 'PRODUCT_UNIT_CONVERSION_SAVED'
  | 'PURCHASING_ADVANCE_ISSUED'
  | 'PURCHASING_ADVANCE_RECONCILED'
  | 'QUOTATION_EXPORTED'
  | 'QUOTATION_ORIGINAL_ATTACHED'
  | 'QUOTATION_ORIGINAL_EXPORTED'
  | 'REPORT_EMAIL_VERIFICATION_SENT'
  | 'REPORT_EMAIL_VERIFIED'
  | 'RESTORE_REQUESTED'
  | 'SERVICE_ORDER_CANCELLED'
  | 'SERVICE_ORDER_CHECKED_OUT'
  | 'SERVICE_ORDER_PREPARING'
  | 'SERVICE_ORDER_SERVED'
  | 'SERVICE_ORDER_STATION_READY'
  | 'SERVICE_ORDER_TICKET_PRINTED'
  | 'SHARED_STAFF_PASSWORD_RESET'
  | 'SHIFT_CASH_MOVEMENT'
  | 'STAFF_DIRECTORY_PUBLISHED'
  | 'STAFF_DIRECTORY_REVIEW_REQUESTED'
  | 'STAFF_EXPENSE_APPROVAL_REQUESTED'
  | 'STAFF_EXPENSE_APPROVED'
  | 'STAFF_EXPENSE_CATEGORY_CREATED'
  | 'STAFF_EXPENSE_POLICY_CHANGED'
  | 'STAFF_EXPENSE_REJECTED'
  | 'STAFF_OPERATING_EXPENSE_POSTED'
  | 'STAFF_REPORT_SENT_TO_OWNER'
  | 'STAFF_REPORT_TO_OWNER_FAILED'
  | 'SUBCATEGORY_ARCHIVED'
  | 'SUBCATEGORY_CREATED'
  | 'SUBCATEGORY_REACTIVATED'
  | 'SUBCATEGORY_UPDATED'
  | 'SUPPLIER_CREATED'
  | 'SUPPLIER_DELETED'
  | 'SUPPLIER_DISABLED'
  | 'SUPPLIER_ENABLED'
  | 'SUPPLIER_UPDATED'
  | 'TAX_PROFILE_CREATED'
  | 'TAX_PROFILE_UPDATED'
  | 'TENDER_COST_RECORDED'
  | 'TENDER_ORIGINAL_EXPORTED'
  | 'TENDER_POLICY_CHANGED'
  | 'TENDER_POLICY_PUBLISHED'
  | 'TENDER_POLICY_SHARE_PENDING'
  | 'TENDER_PURCHASE_RECEIVED'
  | 'TENDER_RESERVATIONS_RELEASED'
  | 'TENDER_STOCK_RESERVED'
  | 'TENDER_SUPPLIER_QUOTE_RECORDED'
  | 'TENDER_TRANSIT_LOSS'
  | 'USER_DEACTIVATED'
  | 'V2_CONTINUITY_BACKUP_FAILED'
  | 'V2_CONTINUITY_BACKUP_UPLOADED'
  | 'V2_CONTINUITY_RESTORE_COMPLETED'
  | 'V2_RECOVERY_BACKUP_RESTORED'
  | 'V2_RECOVERY_COMPLETED'
  | 'V2_RECOVERY_GRANT_CLAIMED'
  | 'V2_RECOVERY_IDENTITY_ADOPTION_ROLLED_BACK'
  | 'V2_RECOVERY_TARGET_CAPTURED'
