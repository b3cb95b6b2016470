@rem Builds resources\tvk-hello.exe with the compiler that Windows brings along.
@setlocal
@cd /d "%~dp0"
@if not exist ..\..\resources mkdir ..\..\resources
@set NET=%WINDIR%\Microsoft.NET\Framework64\v4.0.30319
@"%NET%\csc.exe" /nologo /optimize /utf8output /codepage:65001 /target:exe /out:..\..\resources\tvk-hello.exe Program.cs
