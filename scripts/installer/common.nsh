; What the launcher and the installer share. VERSION, PROGRAM (the staged folder), IDENTITY and OUTPUT come from make.ts.

Unicode true
ManifestDPIAware true
RequestExecutionLevel user

Name "Orvanta"
OutFile "${OUTPUT}"
!define ICON "${PROGRAM}/assets/quillmart.ico"

!macro Describe description
  VIProductVersion "${VERSION}.0"
  VIAddVersionKey ProductName "Orvanta"
  VIAddVersionKey ProductVersion "${VERSION}"
  VIAddVersionKey FileVersion "${VERSION}"
  VIAddVersionKey FileDescription "${description}"
  VIAddVersionKey LegalCopyright "Orvanta"
!macroend

!include LogicLib.nsh
!include Win\COM.nsh
!include Win\Propkey.nsh

; Gives the property store in $1 a text.
!macro SetText key text
  ; By way of a variable: the call would read the quotes in a path as its own.
  StrCpy $5 `${text}`
  System::Call '*${SYSSTRUCT_PROPERTYKEY}(${key}) p.r2'
  System::Call '*(&w${NSIS_MAX_STRLEN} r5) p.r3'
  System::Call '*${SYSSTRUCT_PROPVARIANT}(${VT_LPWSTR},,&i8 $3) p.r4'
  ${IPropertyStore::SetValue} $1 '(r2, r4)'
  System::Free $2
  System::Free $3
  System::Free $4
!macroend
