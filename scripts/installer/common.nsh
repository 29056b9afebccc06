; What the launcher and the installer share. VERSION, PROGRAM (the staged folder) and OUTPUT come from make.ts.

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
