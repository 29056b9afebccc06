; Orvanta.exe: what shortcuts and the taskbar start. The runtime is a console program, and closing its console would end
; the till, so it is started hidden.

!include common.nsh
!insertmacro Describe "Orvanta"
Icon "${ICON}"
SilentInstall silent

Section
  SetOutPath "$EXEDIR"
  ClearErrors
  ExecShell "open" "$EXEDIR\node.exe" '"$EXEDIR\src\app\start.mjs" --installed' SW_HIDE
  ${If} ${Errors}
    MessageBox MB_ICONSTOP "Orvanta could not start. Install it again: your business data stay as they are."
    SetErrorLevel 1
  ${EndIf}
SectionEnd
